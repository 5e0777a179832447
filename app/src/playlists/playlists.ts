// The member's playlists on the service: one request of the page is one call in the member's name.
import { accApi } from '../account/member.ts';
import { asRecord } from '../base/files.ts';
import { messageOf } from '../base/log.ts';
import { handle } from '../bridge/serve.ts';
import type { PlaylistArgs, PlaylistStep } from './bridge.ts';

const PATH = '/api/v1/me/playlists';
const MOST_SONGS = 500;
const LONGEST_TITLE = 60;

/**
 * Spread into `accApi` as its arguments, so the order matters.
 */
type Call = [method: string, path: string, body?: object];

/**
 * The keys are also the list of permitted steps, and the type demands an entry for each
 * `PlaylistStep`.
 */
const STEPS: Record<PlaylistStep, (args: Sent) => Call> = {
  list: () => ['GET', PATH],
  create: ({ title }) => ['POST', PATH, { title: title || 'Playlist' }],
  set: ({ sid, title, ids, lang }) => ['POST', `${PATH}/${sid}/set`, { title, track_ids: ids, lang }],
  public: ({ sid }) => ['POST', `${PATH}/${sid}`, { is_public: true }],
  private: ({ sid }) => ['POST', `${PATH}/${sid}`, { is_public: false }],
  delete: ({ sid }) => ['POST', `${PATH}/${sid}/delete`, {}],
};
/**
 * These have no playlist in their path; the other steps are refused when `sid` is 0.
 */
const WITHOUT_NUMBER = ['list', 'create'];

type Sent = ReturnType<typeof tidy>;

/** The arguments as the service takes them. */
function tidy(args: PlaylistArgs) {
  const { sid, title, ids, pl_lang } = args;
  // Numeric strings count, so '7' becomes 7. Filtering comes before the cut to 500, so that local
  // songs take no places from those of the catalog.
  const songs = (Array.isArray(ids) ? ids : []).map(Number).filter((id) => Number.isInteger(id) && id > 0);
  // A `sid` that isn't a whole number becomes 0, which the handler reads as missing. The title is
  // spread into code points first, so the cut can't split a surrogate pair.
  return {
    sid: Number.isInteger(Number(sid)) ? Number(sid) : 0,
    title: [...String(title ?? '')].slice(0, LONGEST_TITLE).join(''),
    ids: songs.slice(0, MOST_SONGS),
    // A field without a value isn't sent.
    lang: pl_lang === undefined || pl_lang === null ? undefined : String(pl_lang),
  };
}

handle('account.pl', async (step, args) => {
  // Has to come before the lookup: a plain `in` would also accept inherited names such as
  // `toString`.
  if (!Object.hasOwn(STEPS, step)) return { ok: false, error: 'op' };
  const sent = tidy(asRecord(args));
  if (!sent.sid && !WITHOUT_NUMBER.includes(step)) return { ok: false, error: 'no sid' };
  try {
    // Without `await` here a rejected call would get past the `catch`.
    return await accApi(...STEPS[step](sent));
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
});
