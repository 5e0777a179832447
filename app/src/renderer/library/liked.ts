// All songs that the listener likes, the newest likes first.
import { html, type Markup } from '../../../common/html.ts';
import { setTint } from '../frame/fragments.ts';
import { view } from '../frame/registry.ts';
import { S } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { idsFor } from '../play/playback.ts';
import { trackRows } from '../views/cards.ts';
import { headBlock, mainActs } from '../views/lists.ts';
import { coverOf } from './panel.ts';

/**
 * Draws the page of liked songs from one list of ids, which feeds the cover, the count, the
 * buttons and the rows, so they agree with each other. When the list is empty, `ids[0]` is
 * undefined, no tint colour is found, the main buttons are left out and a hint takes the place of
 * the rows.
 */
function vLiked(): Markup {
  const ids = idsFor('liked', 0);
  setTint(S.tr.get(ids[0]!)?.c);
  return html`${headBlock({
    kind: t('liked.kind'),
    title: t('liked.title'),
    coverRaw: html`${coverOf(ids)}<span class="heart">${icon('i-heart-f')}</span>`,
    meta: t('songs', { n: ids.length }),
    note: html`<p class="state">${t('liked.note')}</p>`,
    acts: ids.length > 0 && mainActs('liked', 0),
  })}${
    ids.length
      ? trackRows(ids, { ctx: 'liked' })
      : html`<div class="empty">${icon('i-heart')}<p>${t('liked.empty')}</p></div>`
  }`;
}

view('liked', vLiked, { personal: true });
