// The two texts beside a playing song: its lyrics, and the prompt that it was made with.
import { readFile } from 'node:fs/promises';
import { ask } from '../base/ask.ts';
import { asRecord } from '../base/files.ts';
import { BASE, hasAccCookie, request } from '../base/http.ts';
import { isRecent, makeMemo as memoOf } from '../base/memo.ts';
import { handle } from '../bridge/serve.ts';
import type { PromptAnswer } from './bridge.ts';
import { songFile } from './media.ts';

const LYRICS_MAX = 200_000;
const PROMPT_MAX = 3000;
const MINUTE = 60_000;
const KEEP_ANSWER = 10 * MINUTE;
/** How long one "off" or "login" speaks for every song. */
const KEEP_REFUSAL = 360 * MINUTE;
const MOST_SONGS = 500;

const LOCAL_LYRICS = /^tvrfile:\/\/song\/([0-9a-f]{20})\.lrc$/;

/** Remembers prompt answers, so that the service is seldom asked. */
export function makeMemo(now = () => Date.now()) {
  const songs = memoOf<number, PromptAnswer>(KEEP_ANSWER, MOST_SONGS, now);
  let off = 0;
  let login = 0;
  return {
    get(id: number, signedIn: boolean): PromptAnswer | undefined {
      // The order counts: "off" answers for everyone, "login" only for those not signed in, and a
      // stored song comes last.
      if (isRecent(off, KEEP_REFUSAL, now())) return { state: 'off' };
      if (!signedIn && isRecent(login, KEEP_REFUSAL, now())) return { state: 'login' };
      return songs.get(id);
    },
    put(id: number, answer: PromptAnswer) {
      // An answer other than "off" ends that refusal at once instead of after six hours. A "login"
      // is not reset here, since `get` passes over it for the signed in.
      off = answer.state === 'off' ? now() : 0;
      if (answer.state === 'login') login = now();
      if (answer.state === 'public' || answer.state === 'private') songs.set(id, answer);
    },
    /** Another member may see other prompts. */
    clear: () => songs.forget(),
  };
}

export const promptMemo = makeMemo();

/** A prompt without control characters and trailing blanks, no longer than the artist sites take it. */
export function clean(text: unknown): string {
  // Control characters go before the trailing blanks, which one of them at a line's end would
  // otherwise hide. The lookbehind lets a match start only at the first blank of a run; without it
  // a long run inside a line would be scanned again from each blank. The cut comes last, so that
  // what was removed doesn't count towards the 3000.
  return String(text ?? '')
    .replace(/\r\n?/g, '\n')
    .replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, '')
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .trim()
    .slice(0, PROMPT_MAX);
}

export function parse(status: number, body: unknown): PromptAnswer {
  const { state, text } = asRecord(body);
  if (status !== 200) return { state: 'off' };
  if (state === 'login' || state === 'private') return { state };
  if (state !== 'public') return { state: 'off' };
  const prompt = clean(text);
  return prompt ? { state, text: prompt } : { state: 'private' };
}

handle('prompt', async (trackId): Promise<PromptAnswer> => {
  const id = Math.trunc(Number(trackId));
  // Written this way round, the check also catches NaN, which `id <= 0` would let through.
  if (!(id > 0)) return { state: 'off' };
  try {
    const known = promptMemo.get(id, await hasAccCookie());
    if (known) return known;
    const url = `${BASE}/api/v1/song/${id}/prompt`;
    const { status, json } = await ask(url, { account: true, cache: 'no-store', timeout: 15_000 });
    const prompt = parse(status, json);
    promptMemo.put(id, prompt);
    return prompt;
  } catch {
    // A failed call is not put into the memo, so the next request asks again; an "off" in there
    // would silence all songs for six hours.
    return { state: 'off' };
  }
});

handle('lyrics', async (address) => {
  // Without a match the id is undefined, and the text is tried as a web address.
  const [, id] = LOCAL_LYRICS.exec(String(address)) ?? [];
  try {
    if (id) {
      const file = songFile(id, 'lrc');
      return file ? (await readFile(file, 'utf8')).slice(0, LYRICS_MAX) : null;
    }
    if (!/^https?:\/\//.test(String(address))) return null;
    const { status, body } = await request(address, { timeout: 15_000 });
    return status === 200 ? body.toString('utf8').slice(0, LYRICS_MAX) : null;
  } catch {
    return null;
  }
});
