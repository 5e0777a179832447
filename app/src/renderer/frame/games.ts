// The place of the mini-games in the page. Until a games host is set there are none, and no game buttons.
import { html, type Markup } from '../../../common/html.ts';
import { icon } from '../icons.ts';
import { action } from './registry.ts';
import { t } from './text.ts';

export type GamesHost = {
  /** True while the catalog names a games server. */
  available(): boolean;
  /** A random game. */
  open(): void;
};

export let GM: GamesHost = { available: () => false, open: () => {} };

export function setGames(host: GamesHost): void {
  GM = host;
}

/** The game button over a picture; `where` names the place for the styles. */
export function gmBtn(where: string): Markup {
  if (!GM.available()) return html``;
  const label = t('gm.games_title');
  return html`<button class="ibtn gm-btn gm-${where}" data-act="game" title="${label}" aria-label="${label}">${icon('i-game')}</button>`;
}

action('game', () => GM.open());
