// The static files that come with the site, as the Worker itself reads them.
import type { Env } from '../common/env.ts';

/** They change only with the program itself, so an instance reads each of them once. */
const known = new Map<string, string | undefined>();

/** The text of a file below `public`, with or without its ending; nothing when there is none. Fails when it can't be read. */
export async function assetText(env: Env, request: Request, path: string): Promise<string | undefined> {
  if (known.has(path)) return known.get(path);
  let failure = 0;
  for (const ending of ['', '.html', '.json']) {
    const answer = await env.ASSETS.fetch(new URL(path + ending, request.url).href);
    if (answer.ok) {
      const text = await answer.text();
      known.set(path, text);
      return text;
    }
    await answer.body?.cancel();
    if (answer.status !== 404) failure = answer.status;
  }
  if (failure) throw new Error(`${path} answers ${failure}`);
  known.set(path, undefined);
  return undefined;
}
