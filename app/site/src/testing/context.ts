// The platform's context for functions that a test calls right here.

/** `done` ends when everything has ended that was to go on after the answer. */
export function workContext(): { ctx: ExecutionContext; done(): Promise<unknown> } {
  const work: Promise<unknown>[] = [];
  const ctx = { waitUntil: (promise: Promise<unknown>) => work.push(promise) } as unknown as ExecutionContext;
  return { ctx, done: () => Promise.all(work) };
}
