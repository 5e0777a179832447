// The first view of a start is on screen before the catalog has been read: the run before has drawn it ahead and kept it
// as it will look. When the catalog is there, the same record is drawn anew and can change only where something else has.
import { html, trusted } from '../../../common/html.ts';
import { setTint } from '../frame/fragments.ts';
import { extendKept, showKept } from '../frame/nav.ts';
import { inPieces, type Work } from '../frame/pieces.ts';
import { afterCatalog, beforeCatalog, onTrack } from '../frame/registry.ts';
import { INSTALL, LANG, S } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { homeSeed, newOpening } from '../intro/seeds.ts';
import { seenMap } from '../intro/seen.ts';
import { HOME_SEED, type HomeRecord, heading, homeOf } from './home.ts';

const KEY = 'ahead';
const DAY = 86_400_000;
/** Another song changes what home shows. It is drawn ahead when the listener has settled on the song. */
const SETTLED_MS = 5000;
/**
 * A section of home is no lower than that, so many of them fill the screen. The window's own height isn't known before the
 * page is laid out.
 */
const SECTION_PX = 280;
/** Another version of the page, or another language, may draw it differently. */
const BY = `${INSTALL} ${LANG}`;

/** By the home seed of the start that it is for. */
type Kept = Record<number, { by: string; opening: number; tint?: string; view: string }>;

/** For another start today and for one tomorrow, since each has rows of its own. */
function* drawAhead(): Work<void> {
  const snapshot = S.snap;
  const kept: Kept = {};
  for (const now of [Date.now(), Date.now() + DAY]) {
    const { seed } = homeSeed(store.get('homeSeed', {}), now, new Date().getTimezoneOffset());
    const opening = newOpening();
    const { tint, view } = yield* homeOf(opening, seed, now);
    kept[seed] = { by: BY, opening, tint, view: view.text };
  }
  if (S.snap === snapshot) store.set(KEY, kept);
}

beforeCatalog(() => {
  const kept = store.get<Kept>(KEY, {})[HOME_SEED];
  if (kept?.by !== BY) return undefined;
  const record: HomeRecord = { name: 'home', rs: kept.opening, seen: seenMap() };
  const sections = kept.view.split(/(?=<section)/);
  const below = sections.splice(Math.ceil(screen.availHeight / SECTION_PX));
  showKept(record, html`${heading()}${trusted(sections.join(''))}`);
  setTint(kept.tint);
  return () => extendKept(trusted(below.join('')));
});

let settled: ReturnType<typeof setTimeout>;

afterCatalog(drawAhead);
onTrack(() => {
  clearTimeout(settled);
  settled = setTimeout(() => void inPieces(drawAhead()), SETTLED_MS);
});
