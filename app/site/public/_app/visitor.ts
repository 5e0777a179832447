// The visitor page of the artist site. The server has drawn the first view already; from here on the page draws itself,
// so that moving about never interrupts the music.
import type { PageData } from '../../src/page/pagedata-types.ts';
import { stayWith } from './shared/samehost.ts';
import { setUpAccount } from './visitor/account.ts';
import { setUpAdd } from './visitor/add.ts';
import { setUpAlbums } from './visitor/albums.ts';
import { loadFont } from './visitor/font.ts';
import { setUpGames } from './visitor/games.ts';
import { setUpGuestbook } from './visitor/guestbook.ts';
import { setUpHero } from './visitor/hero.ts';
import { setUpHome } from './visitor/home.ts';
import { setUpLikes } from './visitor/likes.ts';
import { setUpLinks } from './visitor/links.ts';
import { setUpLists } from './visitor/lists.ts';
import { setUpLyrics } from './visitor/lyrics.ts';
import { setUpMenu } from './visitor/menu.ts';
import { renderFirst, setUpNavigation } from './visitor/navigation.ts';
import { contentClick, openPage, page } from './visitor/page.ts';
import { setUpPlayer } from './visitor/player.ts';
import { setUpPlays } from './visitor/plays.ts';
import { render } from './visitor/render.ts';
import { setUpSearch } from './visitor/search.ts';
import { setUpSong } from './visitor/song.ts';
import { setUpVisualiser } from './visitor/visualiser.ts';

/** Where another edition of the site keeps the data of large pages. */
const DATA_FILE = /^\/[a-z0-9_.-]{1,40}\.json$/;
/** Nobody waits longer for a picture before the page can be used. */
const PICTURE_MS = 500;

void boot();

/** Without its data the page stays as the server drew it. */
async function boot(): Promise<void> {
  const element = document.getElementById('tvr-data');
  if (!element) return;
  const file = element.dataset['src'] ?? '';
  const data = DATA_FILE.test(file) ? await readFile(file) : (JSON.parse(element.textContent) as PageData);
  await firstPictures();
  if (data) start(data);
}

/**
 * Drawing the page keeps a phone busy for a good while. What the page is about is seen before that, as long as it comes in
 * time.
 */
async function firstPictures(): Promise<void> {
  const pictures = document.querySelectorAll<HTMLImageElement>('img[fetchpriority="high"]');
  if (pictures.length === 0 || document.hidden) return;
  const seen = Promise.allSettled(Array.from(pictures, (picture) => picture.decode())).then(nextFrame);
  await Promise.race([seen, new Promise((resolve) => setTimeout(resolve, PICTURE_MS))]);
}

/** An observer is told of the frame while it is being made; in the task after that it is done. */
async function nextFrame(): Promise<void> {
  await new Promise<void>((resolve) => {
    const observer = new IntersectionObserver(() => {
      observer.disconnect();
      resolve();
    });
    observer.observe(document.body);
  });
  await nextTask();
}

/** Whatever the visitor does meanwhile has its turn first. */
function nextTask(): Promise<unknown> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = resolve;
    port2.postMessage('');
  });
}

async function readFile(file: string): Promise<PageData | undefined> {
  try {
    const answer = await fetch(file, { credentials: 'same-origin' });
    const data = (await answer.json()) as PageData;
    return answer.ok && Array.isArray(data.tracks) ? data : undefined;
  } catch {
    return undefined;
  }
}

function start(data: PageData): void {
  stayWith(document.documentElement.dataset['tvrSite']);
  openPage(data);
  TVR.render = render;
  page.content?.addEventListener('click', contentClick);
  setUpNavigation();
  setUpAccount();
  setUpLikes();
  setUpAdd();
  void setUpPlays();
  setUpLists();
  setUpAlbums();
  setUpSong();
  setUpLinks();
  setUpGuestbook();
  setUpHero();
  setUpHome();
  setUpMenu();
  setUpSearch();
  setUpPlayer();
  setUpGames();
  setUpVisualiser();
  setUpLyrics();
  void showFirstView();
}

/** What the server drew stays until the visitor's language is there. */
async function showFirstView(): Promise<void> {
  await nextTask();
  await TVR.setLang(TVR.pickLang(page.data.site.default_lang));
  TVR.langSelect(languageBox(), () => render(true));
  renderFirst();
  loadFont();
}

/** Skins may leave the box out. */
function languageBox(): HTMLElement {
  const box = document.getElementById('tvr-lang');
  if (box) return box;
  const made = document.createElement('div');
  made.id = 'tvr-lang';
  made.className = 'tvr-lang';
  page.menu?.after(made);
  return made;
}
