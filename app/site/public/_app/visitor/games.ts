// The mini-games, played on the large picture of the player while the music goes on. Their script is fetched on the first
// press only.
import { html } from '../../../../common/html.ts';
import { icon } from '../shared/icons.ts';
import { page } from './page.ts';
import { currentSong, openFull } from './player.ts';
import { vizLevels } from './visualiser.ts';

const SCRIPT = '/_app/games.js?v=4';
/**
 * Takes https on a lowercase host, but plain http only for this machine itself. A port and path
 * are optional, the closing slash is not, and a query or fragment fails the test.
 */
const SERVER = /^(https:\/\/[a-z0-9.-]+|http:\/\/(127\.0\.0\.1|localhost))(:\d+)?(\/[A-Za-z0-9._~-]+)*\/$/;
/**
 * An origin only: a path, or even a closing slash, is refused, unlike in SERVER.
 */
const SERVICE = /^https?:\/\/[a-z0-9.:-]+$/i;
const ADDRESS_MAX = 300;
/** On less the bar has no room for the button. */
const WIDE = '(min-width: 700px)';
const SIDE = { least: 280, most: 440, ofWidth: 0.94, ofHeight: 0.6 };

declare global {
  /** The mini-games, once their script is there. */
  interface TvrGames {
    open(options: {
      box: HTMLElement;
      base: string;
      rank: { r: string; rt: string; w: string } | null;
      /** Seven levels of the music, from 0 to 1. */
      levels(): number[];
      onClose(): void;
    }): void;
    pause(): void;
    close(quiet?: boolean): void;
    /** A game's panel is up, and whether its game is over. */
    active: boolean;
    ended: boolean;
  }

  var TVR_GAMES: TvrGames | undefined;
}

/**
 * Shared by all presses, so that a second one during the load waits for the same script instead of
 * adding another.
 */
let loading: Promise<boolean> | undefined;

export function setUpGames(): void {
  // Without a valid address no button is drawn, so openGame can later hand the same address on
  // unchecked.
  if (!isFolder(page.data.games, 'games')) return;
  const button = (name: string) => html`<button type="button" class="${name}">${icon('game')}</button>`.text;
  document.querySelector('.tvr-fp-art')?.insertAdjacentHTML('beforeend', button('tvr-fp-game'));
  page.player
    ?.querySelector('.tvr-player-right')
    ?.insertAdjacentHTML('afterbegin', button('tvr-player-btn tvr-player-game'));

  const inBar = page.player?.querySelector<HTMLElement>('.tvr-player-game');
  const wide = matchMedia(WIDE);
  const fit = () => inBar && (inBar.hidden = !wide.matches);
  wide.addEventListener('change', fit);
  fit();
  for (const one of document.querySelectorAll('.tvr-fp-game, .tvr-player-game')) {
    one.addEventListener('click', () => void openGame());
  }
}

async function openGame(): Promise<void> {
  const full = document.querySelector<HTMLElement>('.tvr-fullplayer');
  const box = full?.querySelector<HTMLElement>('.tvr-fp-art');
  if (!currentSong() || !full || !box) return;
  openFull();
  full.classList.add('is-game');
  // The smallest of three limits, but never under 280. A window of 390 by 700 gives 366.6, 440 and
  // 420, so 366.6 px; at a height of 400 the 240 is raised to 280.
  const side = Math.min(innerWidth * SIDE.ofWidth, SIDE.most, innerHeight * SIDE.ofHeight);
  box.style.width = box.style.height = `${Math.max(SIDE.least, side)}px`;
  box.style.transform = 'none';
  // Clears the inline styles so that the stylesheet rules again. It serves both the failed load
  // and the game's own closing.
  const onClose = () => {
    full.classList.remove('is-game');
    box.style.width = box.style.height = box.style.transform = '';
  };
  loading ??= loadScript();
  if (!(await loading)) {
    // A failed load must be forgotten, or every later press would get the same `false` and never
    // try again.
    loading = undefined;
    onClose();
    return;
  }
  globalThis.TVR_GAMES?.open({
    box,
    base: page.data.games,
    rank: ranking(),
    levels: () => vizLevels().slice(0, 7),
    onClose,
  });
  // Closed while the script was on its way.
  if (full.hidden) globalThis.TVR_GAMES?.pause();
}

function loadScript(): Promise<boolean> {
  const script = document.createElement('script');
  script.src = SCRIPT;
  script.async = true;
  return new Promise((resolve) => {
    // Both outcomes resolve, so the promise never rejects. A script that loads but sets no
    // TVR_GAMES counts as failed too.
    script.onload = script.onerror = () => resolve(!!globalThis.TVR_GAMES);
    document.head.append(script);
  });
}

function ranking(): { r: string; rt: string; w: string } | null {
  const { gr } = page.data;
  // Either address being unfit gives null, while a missing `rt` only becomes an empty string.
  if (!gr || !isFolder(gr.r, 'games-rank') || !SERVICE.test(gr.w)) return null;
  return { r: gr.r, rt: typeof gr.rt === 'string' ? gr.rt : '', w: gr.w };
}

function isFolder(address: unknown, name: string): address is string {
  return (
    typeof address === 'string' && address.length < ADDRESS_MAX && SERVER.test(address) && address.endsWith(`/${name}/`)
  );
}
