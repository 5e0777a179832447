// How often songs were played: what the artist shows to everybody, and every count in the artist's own browser.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { fmtCount } from '../shared/formats.ts';
import { icon } from '../shared/icons.ts';
import { ask, type Refusal } from '../shared/request.ts';
import { store, stored } from '../shared/store.ts';
import { t, tn } from '../shared/texts.ts';
import { page } from './page.ts';

/** Set while the artist is logged in to the admin screen of this browser. */
const OWNER_KEY = 'tvr_adm';

type OwnCounts = Record<string, [total: number, week: number, today: number]>;

let own: OwnCounts | undefined;

export function playsCell({ id, pl }: PageTrack): Markup | undefined {
  const shown = Math.max(0, Math.trunc(Number(pl)) || 0);
  const [total, week = 0, today = 0] = (own && Object.hasOwn(own, id) && own[id]) || [];
  const n = total ?? shown;
  if (!(n >= 1)) return undefined;
  const sentence = tn('plays.count', n, { n: fmtCount(n) });
  const tip = own
    ? t('plays.tip', { w: fmtCount(week), d: fmtCount(today) }) + (shown ? '' : ` · ${t('plays.only_you')}`)
    : sentence;
  return html`<span class="tvr-plays${own && ' is-admin'}" title="${tip}">${icon('play', 'tvr-plays-ic')}<span class="tvr-plays-n" aria-hidden="true">${fmtCount(n)}</span><span class="tvr-plays-t">${sentence}</span></span>`;
}

/** Asks for the artist's own counts. Visitors without the mark send nothing. */
export async function setUpPlays(): Promise<void> {
  if (stored(OWNER_KEY) !== '1') return;
  try {
    const { on, plays } = await ask<{ on: boolean; plays: OwnCounts }>('/api/admin/plays');
    if (!on || typeof plays !== 'object' || plays === null) return;
    own = plays;
    applyPlays();
  } catch (error) {
    // Nobody is logged in any more. Otherwise the public counts stay.
    if ([401, 403].includes((error as Refusal).status)) store(OWNER_KEY, null);
  }
}

function applyPlays(): void {
  for (const row of document.querySelectorAll<HTMLElement>('.tvr-track[data-id]')) {
    const song = page.songs.get(row.dataset['id']!);
    const time = row.querySelector('.tvr-track-time');
    if (!song || !time) continue;
    const cell = playsCell(song);
    row.querySelector('.tvr-plays')?.remove();
    if (cell) time.insertAdjacentHTML('afterend', cell.text);
    row.classList.toggle('has-plays', !!cell);
  }
}
