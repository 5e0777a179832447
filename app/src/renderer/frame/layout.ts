// What can only be laid out by measuring: tiles in full rows, shelves of one line, chip rows with arrows. Also the
// colours and widths that markup carries as data, since the page allows no inline styles.
import { closePop } from './dialogs.ts';
import { onAttribute, registered } from './registry.ts';
import { store } from './store.ts';
import { $ } from './text.ts';

/** A colour for each main genre, in their order. */
export const GENRE_TINT = (
  '7a3fd0 c2410c 0e7490 be185d 15803d b45309 1d4ed8 9333ea ' + '0f766e b91c1c 4d7c0f 6d28d9 a16207 0369a1 c026d3 047857'
).split(' ');

/** The narrowest quick tile on which a title is almost whole, and the gap between tiles. */
const QMIN = 260;
const QGAP = 10;
/** The narrowest card of a shelf, and the gap between cards. */
const CARD = 160;
const CARD_GAP = 20;
/** A few pixels don't count: fractions of a pixel, and the last bit of a scroller. */
const SLACK = 4;
/** Where the chosen chip of a row starts when it would be out of sight. */
const CHIP_LEFT = 40;
const AFTER_RESIZE = 120;
const AFTER_CENTER = 80;

/** Everything for markup that has just been put into the page. */
export function layOut(root: HTMLElement): void {
  for (const bar of all(root, '[data-w]')) bar.style.width = `${Number(bar.dataset['w']) || 0}%`;
  for (const face of all(root, '[data-hue]')) face.style.setProperty('--hue', String(Number(face.dataset['hue']) || 0));
  for (const title of all(root, '.head h1')) title.title = title.textContent?.trim() ?? '';
  trimShelves(root);
  fitQuick(root, room);
  for (const chip of all(root, '[data-gt]')) {
    chip.style.setProperty('--gt', `#${GENRE_TINT[Number(chip.dataset['gt']) % GENRE_TINT.length] ?? GENRE_TINT[0]}`);
  }
  chipArrows(root);
  for (const table of all(root, '.tracks')) oneStop(table);
}

/** Quick tiles in as many columns as fit, and only full rows of them. New ones are as wide as the centre has room. */
function fitQuick(root: ParentNode = document, known?: number): void {
  for (const grid of all(root, '.quick')) {
    const width = known ?? grid.clientWidth;
    if (width <= 0) continue;
    const columns = Math.min(8, Math.max(2, Math.floor((width + QGAP) / (QMIN + QGAP))));
    const rows = columns >= 4 ? 2 : Math.ceil(8 / columns);
    grid.style.setProperty('--cols', String(columns));
    [...grid.children].forEach((tile, i) => {
      (tile as HTMLElement).hidden = i >= columns * rows;
    });
  }
}

/**
 * Width inside the centre. Asking for it would lay out the page before the first view is in it, and cards that are about to
 * be hidden. So a start begins with what the last one had, which is seldom wrong.
 */
let room = store.get('room', 800);

/** Hides what a shelf has on its second line. */
function trimShelves(root: ParentNode = document): void {
  for (const shelf of all(root, '.shelf')) {
    const columns = Math.max(1, Math.floor((room + CARD_GAP) / (CARD + CARD_GAP)));
    [...shelf.children].forEach((item, i) => {
      (item as HTMLElement).hidden = i >= columns;
    });
  }
}

const watched = new WeakSet<HTMLElement>();

/** Marks on which side a chip row can be scrolled; shows the chosen chip of a new one. */
function chipArrows(root: ParentNode = document): void {
  for (const row of all(root, '.crow')) {
    const scroller = row.querySelector<HTMLElement>('.genre-chips');
    if (!scroller) continue;
    const mark = () => {
      row.classList.toggle('can-l', scroller.scrollLeft > SLACK);
      row.classList.toggle('can-r', scroller.scrollWidth - scroller.clientWidth - scroller.scrollLeft > SLACK);
    };
    if (!watched.has(scroller)) {
      watched.add(scroller);
      scroller.addEventListener('scroll', mark, { passive: true });
      const on = scroller.querySelector<HTMLElement>('.on');
      const left = on ? on.offsetLeft - scroller.offsetLeft : 0;
      if (on && left + on.offsetWidth > scroller.clientWidth) scroller.scrollLeft = left - CHIP_LEFT;
    }
    mark();
  }
}

/** Follows the sizes of the window and of the centre panel. */
export function watchSizes(): void {
  let afterResize: ReturnType<typeof setTimeout>;
  addEventListener('resize', () => {
    closePop();
    for (const step of registered.resized) step();
    clearTimeout(afterResize);
    afterResize = setTimeout(() => {
      fitQuick();
      trimShelves();
      chipArrows();
    }, AFTER_RESIZE);
  });

  const fitCenter = () => {
    store.set('room', room);
    fitQuick($('center'));
    trimShelves($('center'));
  };
  let afterCenter: ReturnType<typeof setTimeout>;
  let isFirst = true;
  new ResizeObserver(([center]) => {
    const isRight = center!.contentRect.width === room;
    room = center!.contentRect.width;
    clearTimeout(afterCenter);
    // The first size comes before the first picture, so nobody sees anything move.
    if (!isFirst) afterCenter = setTimeout(fitCenter, AFTER_CENTER);
    else if (!isRight) fitCenter();
    isFirst = false;
  }).observe($('center'));
}

onAttribute('data-cr', (arrow) => {
  const scroller = arrow.closest('.crow')?.querySelector('.genre-chips');
  scroller?.scrollBy({ left: Number(arrow.dataset['cr']) * 0.8 * scroller.clientWidth, behavior: 'smooth' });
});

/** A table of songs is one stop of the Tab key; the arrow keys go from row to row. */
function oneStop(table: HTMLElement): void {
  const rows = all(table, '.trow[data-id]');
  for (const row of rows) row.tabIndex = -1;
  const first = rows.find((row) => row.matches(':focus, .playing, .hl')) ?? rows[0];
  if (first) first.tabIndex = 0;
}

function all(root: ParentNode, selector: string): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(selector)];
}
