// The three kinds of entries in the table of the bridge, and the answer that most requests give. Every subject's
// `bridge.ts` is written with them. Records that cross the bridge are plain data: texts, numbers, booleans, lists and
// objects.

type Anything = (...args: never[]) => unknown;

/** A request that the main process answers later. `tidy` puts the page's arguments into shape on their way. */
export type Request<F extends Anything> = { kind: 'request'; is?: F; tidy?: (...args: unknown[]) => unknown[] };
/** A question that holds the page until it is answered. */
export type Sync<F extends Anything> = { kind: 'sync'; is?: F };
/** Something that happened. Each call of the member adds a listener for good. */
export type Happening<P> = { kind: 'event'; is?: (payload: P) => void };

export const request = <F extends Anything>(tidy?: (...args: unknown[]) => unknown[]): Request<F> => ({
  kind: 'request',
  ...(tidy && { tidy }),
});
export const sync = <F extends Anything>(): Sync<F> => ({ kind: 'sync' });
export const event = <P = void>(): Happening<P> => ({ kind: 'event' });

/** An answer that says itself whether it went well. `error` is a short code or a code of the service or a site. */
export type Answer<T = unknown> = ({ ok: true } & T) | Failure;
export type Failure = { ok: false; error: string; params?: Record<string, unknown>; detail?: string };
