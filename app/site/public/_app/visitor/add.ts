// Adding a song to a playlist at the Tavrin service, in a small window of the service's own.

import { html, type Markup } from '../../../../common/html.ts';
import type { PageTrack } from '../../../src/page/pagedata-types.ts';
import { icon } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { onContentClick, page } from './page.ts';

/**
 * openAdd appends its parameters with `&`, so the address must already hold `/add?site=`. Blanks,
 * quotes, angle brackets and backslashes are refused; an address that fails turns off both the
 * buttons and openAdd.
 */
const ADD_PAGE = /^https:\/\/[^\s"'<>`\\]*\/add\?site=[^\s"'<>`\\]*$/;
const LANG = /^[a-z]{2}(-[a-z]{2})?$/;

export function setUpAdd(): void {
  onContentClick('[data-add]', (button) => openAdd(button.dataset['add']!));
}

/** Whether the site's songs can be added at all. */
export function addOn(): boolean {
  return ADD_PAGE.test(page.data.add);
}

export function canAdd({ add }: PageTrack): boolean {
  return addOn() && add === 1;
}

export function addButton(song: PageTrack): Markup | undefined {
  if (!canAdd(song)) return undefined;
  const label = t('add.tvr', { title: song.title });
  return html`<button type="button" class="tvr-tool tvr-add-btn tvr-add" data-add="${song.id}" title="${label}" aria-label="${label}">${icon('plus')}</button>`;
}

export function openAdd(id: string): void {
  const song = page.songs.get(id);
  // The id comes from a `data-add` attribute, so it is looked up and checked again: an unknown id
  // or a song that can't be added opens nothing.
  if (!song || !canAdd(song)) return;
  // `pt-br` gives `&lang=pt-br`; `pt-BR` fails the pattern and adds nothing, as does `en`. What
  // passes needs no encoding.
  const lang = TVR.lang !== 'en' && LANG.test(TVR.lang) ? `&lang=${TVR.lang}` : '';
  const address = `${page.data.add}&track=${encodeURIComponent(id)}${lang}`;
  if (page.narrow.matches) open(address, '_blank', 'noopener,noreferrer');
  else open(address, 'tvrAdd', 'width=420,height=600,noopener,noreferrer');
}
