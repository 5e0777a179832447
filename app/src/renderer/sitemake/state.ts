// What the two screens that make an artist site know: the full one with its four steps, and the quick one for every
// further channel. All of it is gone when the page is.
import type { ArtistChannel } from '../../account/bridge.ts';
import type { HandleAnswer } from '../../sitemake/bridge.ts';
import { isMultiBase } from '../../sitemake/rules.ts';
import { myArtists } from '../account/member.ts';

/** A site that was made. `listed`: whether it is among the member's channels; only a quick creation says so. */
export type Made = { name: string; url: string; live: boolean; addr?: HandleAnswer; listed?: boolean };

export const SM = {
  run: false,
  /** The step that is being done, and how much of the files is uploaded, in percent. */
  step: 'account',
  assetsPct: undefined as number | undefined,
  done: undefined as Made | undefined,
  err: '',
  /** The artist wants another Cloudflare account, though there is one already. */
  full: false,
};

export const SMQ = { run: false, step: 'q_make', done: undefined as Made | undefined, err: '' };

export const FIELDS = ['sm-token', 'sm-name', 'sm-h', 'sm-email', 'sm-pw', 'smq-name', 'smq-h', 'smq-h2'] as const;
export type FieldId = (typeof FIELDS)[number];
/** What the fields hold. It comes into them after each drawing, so no secret ever stands in the markup. */
export const typed = Object.fromEntries(FIELDS.map((id) => [id, ''])) as Record<FieldId, string>;
export const agreed = { on: false };

export const isField = (id: string): id is FieldId => (FIELDS as readonly string[]).includes(id);

/** The newest of the member's channels whose Worker can hold another one. */
export function quickVia(): ArtistChannel | undefined {
  return myArtists().find(({ status, admin }) => status === 'active' && isMultiBase(admin ?? ''));
}

export const isQuick = () => !!quickVia() && !SM.full && !SM.run && !SM.done;
