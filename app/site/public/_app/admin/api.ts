// The admin screen's requests to its site. Each gives the parsed answer or throws a `Refusal` that `fail` and `errText`
// can put into words. An ended session leads to the login, and a change that met somebody else's is sent once more on
// what is there now.
//
//   const { track } = await api('PATCH', `/api/admin/tracks/${id}`, { title });
//   await api('PUT', `/api/admin/tracks/${id}/lyrics`, text, 'text/plain');
//
// Whatever carries a whole list or draft goes through `saveNext`: one after another, each body made from the state as it
// is when it is sent, so that it changes the one thing and leaves alone what another window or the save before stored.
//
//   await saveNext('PUT', '/api/admin/menus', () => ({ menus: [...loadedUi().menus, menu], etag: loadedUi().etag }),
//     (answer: Ui) => (S.ui = answer));
import { ask, Refusal } from '../shared/request.ts';
import { stayWith } from '../shared/samehost.ts';
import { t } from '../shared/texts.ts';
import { toast } from './notices.ts';
import { registered } from './registry.ts';
import { normalizeState, type Raw, S, type Ui } from './state.ts';

/** A record is sent as JSON, everything else as it is. */
export type Content = Blob | string | object | null | undefined;
/** The content's type; headers without a value are left out. */
export type ContentType = string | { type?: string; headers?: Record<string, string | null | undefined> };

const ADMIN = '/api/admin/';

/** `body` may be a function, which is called again when the request is repeated. */
export async function api<T extends object = Raw>(
  method: string,
  path: string,
  body?: Content | (() => Content),
  type?: ContentType,
): Promise<T> {
  const send = async () => {
    const content = typeof body === 'function' ? (body as () => Content)() : body;
    try {
      return (await ask(path, { method, cache: 'no-store', ...packed(content, type) })) as T;
    } catch (error) {
      if (error instanceof Refusal) noteRefusal(path, error);
      throw error;
    }
  };
  try {
    return await send();
  } catch (error) {
    if (!(error instanceof Refusal) || error.status !== 409 || error.code !== 'err.conflict') throw error;
    toast(t('err.conflict'));
    await reload();
    return send();
  }
}

const queues = new Map<string, Promise<unknown>>();

/**
 * Saves when all saves to the same address are through. `take` puts the answer into the state before the next one makes
 * its body.
 */
export function saveNext<T extends object = Raw>(
  method: string,
  path: string,
  body: () => Content,
  take: (answer: T) => void,
): Promise<T> {
  const before = queues.get(path) ?? Promise.resolve();
  const saved = before
    .catch(() => {})
    .then(async () => {
      const answer = await api<T>(method, path, body);
      take(answer);
      return answer;
    });
  queues.set(path, saved);
  return saved;
}

/** Requests that are made in another way report what was refused here. An ended session shows the login. */
export function noteRefusal(path: string, { status, code }: Refusal): void {
  if (status === 401 && path.startsWith(ADMIN) && code !== 'err.auth.wrong_password')
    endSession(t('err.auth.required'));
}

/** What draws the screen, and what shows the login in its place. The frame and the login set them. */
export const screen = { draw() {}, login(_message: string) {} };

/** Reads everything anew and draws it. */
export async function reload(): Promise<void> {
  const [answer, ui] = await Promise.all([api('GET', '/api/admin/state'), api<Ui>('GET', '/api/admin/ui')]);
  const state = normalizeState(answer);
  stayWith(state.multi?.base);
  Object.assign(S, { state, ui });
  await Promise.all(registered.load.map((step) => step(state)));
  screen.draw();
}

/** The artist is out: nothing of the site stays in the page's state. Without a message it was the artist's own wish. */
export function endSession(message = ''): void {
  S.state = null;
  for (const step of registered.logout) step();
  screen.login(message);
}

function packed(content: Content, type: ContentType = {}): RequestInit & { json?: unknown } {
  const { type: given, headers = {} } = typeof type === 'string' ? { type } : type;
  const sent = Object.fromEntries(Object.entries(headers).filter((entry): entry is [string, string] => !!entry[1]));
  if (content === null || content === undefined) return { headers: sent };
  if (typeof content !== 'string' && !(content instanceof Blob)) return { headers: sent, json: content };
  const own = content instanceof Blob ? content.type : '';
  return { headers: { ...sent, 'content-type': given || own || 'application/octet-stream' }, body: content };
}
