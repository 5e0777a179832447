// What the songs and albums of the state say when they are looked at together.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { type AdminState, type Album, loaded, type Song } from '../../state.ts';

/** Songs in an album. */
export const ALB_MAX = 35;
/** Songs that an album needs to be public. */
export const ALB_PUB_MIN = 10;
export const TITLE_MAX = 100;

export type Vis = 'all' | 'private';

export function visOf({ tvr, hide }: { tvr: boolean; hide: boolean }): Vis {
  return tvr && !hide ? 'all' : 'private';
}

/** The newest first. */
export function byNew<T extends { created_at: string }>(records: T[]): T[] {
  return records.toSorted((a, b) => (a.created_at < b.created_at ? 1 : a.created_at > b.created_at ? -1 : 0));
}

/** The albums of each song that is in one. */
export function albumsBySong({ albums }: AdminState = loaded()): Map<string, Album[]> {
  const found = new Map<string, Album[]>();
  for (const album of albums) {
    for (const id of album.track_ids) found.set(id, [...(found.get(id) ?? []), album]);
  }
  return found;
}

/** Songs that are in several albums, as older sites have them. */
export function multiAlb(albums = albumsBySong()): Song[] {
  return loaded().tracks.filter(({ id }) => (albums.get(id)?.length ?? 0) > 1);
}

export function countOf({ track_ids }: Album): string {
  return t('studio.alb_n', { n: track_ids.length, max: ALB_MAX });
}

export function visBtn(act: string, id: string, name: string, vis: Vis, help?: string | false): Markup {
  const label = t(`chm.vis.${vis}`);
  return html`<button type="button" class="stu-vis ${vis}" data-act="${act}" data-id="${id}" aria-label="${`${label}: ${name}`}" title="${t(`chm.vis.${vis}_d`)}" ${help && html`data-help="${help}" data-help-after`}>${icon(vis === 'all' ? 'globe' : 'lock', 'sic')}<span>${label}</span></button>`;
}
