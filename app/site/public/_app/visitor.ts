// The visitor page of the artist site. The server has drawn the first view already; from here on the page draws itself,
// so that moving about never interrupts the music.
import type { PageData } from '../../src/page/pagedata-types.ts';
import { setUpAccount } from './visitor/account.ts';
import { setUpAdd } from './visitor/add.ts';
import { setUpAlbums } from './visitor/albums.ts';
import { loadFont } from './visitor/font.ts';
import { setUpGames } from './visitor/games.ts';
import { setUpHero } from './visitor/hero.ts';
import { setUpHome } from './visitor/home.ts';
import { setUpLikes } from './visitor/likes.ts';
import { setUpLinks } from './visitor/links.ts';
import { setUpLists } from './visitor/lists.ts';
import { setUpLyrics } from './visitor/lyrics.ts';
import { setUpMenu } from './visitor/menu.ts';
import { setUpNavigation } from './visitor/navigation.ts';
import { contentClick, openPage, page } from './visitor/page.ts';
import { setUpPlayer } from './visitor/player.ts';
import { setUpPlays } from './visitor/plays.ts';
import { render } from './visitor/render.ts';
import { setUpSearch } from './visitor/search.ts';
import { setUpSong } from './visitor/song.ts';
import { setUpVisualiser } from './visitor/visualiser.ts';

/** Where another edition of the site keeps the data of large pages. */
const DATA_FILE = /^\/[a-z0-9_.-]{1,40}\.json$/;

void boot();

/** Without its data the page stays as the server drew it. */
async function boot(): Promise<void> {
  const element = document.getElementById('tvr-data');
  if (!element) return;
  const file = element.dataset['src'] ?? '';
  const data = DATA_FILE.test(file) ? await readFile(file) : (JSON.parse(element.textContent) as PageData);
  if (data) start(data);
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
  await TVR.setLang(TVR.pickLang(page.data.site.default_lang));
  TVR.langSelect(languageBox(), () => render(true));
  // Whoever has begun to read goes on at the same place.
  render(true);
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
