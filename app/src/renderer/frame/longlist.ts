// Lists of any length. Only what is near the window stands in the page; everything else is lines of text of the same
// height, which keep the scroll bar honest and are there for the search in the page.
//
//   html`<div class="cards">${longList(playlists, { draw: cardPlaylist, key: ({ id }) => id, name: ({ t }) => t })}</div>`
//
// The container holds nothing else but headings above the list. It may be a grid with columns; all items are equally
// high and each is one element. The markup goes into the page through `put`, in the same turn. Items come and go as the
// listener scrolls, so what belongs to one is drawn with it: nothing may be wired to the element itself.
import { html, type Markup } from '../../../common/html.ts';
import { layOut } from './layout.ts';
import { onEvent, onResize, paint } from './registry.ts';
import type { TrackId } from './state.ts';

/** Lists up to this length are drawn whole. */
const WHOLE = 100;
/** About so many items are drawn and taken away together: whole lines of them. */
const BLOCK = 4;
/** So many blocks stand together in an element of their own. A change then costs the same in a list of any length. */
const PART = 32;
/** How far outside of the window items are drawn, in pixels, and how many blocks further away they may stay. */
const NEAR = 480;
const STAY = 1;
/** Elements that have something to lose: they stay wherever the list is scrolled to. */
const KEPT = ':focus, .sel, .hl, .trow[tabindex="0"]';

type ListOptions<T> = {
  draw(item: T, i: number): Markup;
  /** What the item is known by, in this drawing and the next. */
  key(item: T): TrackId;
  /** What somebody would search for. */
  name(item: T): string | undefined;
};

type List = { count: number; draw(i: number): Markup; key(i: number): TrackId; name(i: number): string };

type Shown = List & {
  place: HTMLElement;
  blocks: HTMLElement[];
  /** What the blocks stand in, and the only elements of the list right in its place. */
  parts: HTMLElement[];
  /** Numbers of the blocks that are drawn. */
  drawn: Set<number>;
  columns: number;
  /** Items of a block. */
  per: number;
  /** Height of a block with the gap below it; 0 while the list can't be seen. */
  tall: number;
};

/** Lists on their way into the page, by the number in their markup. */
const coming = new Map<number, List>();
let made = 0;
const shown = new Map<Element, Shown>();
let sizes: ResizeObserver | undefined;
/** The picture with which lists go on drawing what is near. */
let next = 0;

export function longList<T>(items: readonly T[], { draw, key, name }: ListOptions<T>): Markup {
  if (items.length <= WHOLE) return html`${items.map((item, i) => draw(item, i))}`;
  if (coming.size === 0) queueMicrotask(() => coming.clear());
  coming.set(++made, {
    count: items.length,
    draw: (i) => draw(items[i]!, i),
    key: (i) => key(items[i]!),
    name: (i) => (name(items[i]!) ?? '').replaceAll('\n', ' '),
  });
  return html`<div data-run="${made}"></div>`;
}

/** Brings the lists to life that have just been put into the page. */
export function mountLists(root: HTMLElement): void {
  for (const [place] of shown) {
    if (place.isConnected) continue;
    sizes?.unobserve(place);
    shown.delete(place);
  }
  for (const mark of root.querySelectorAll<HTMLElement>('[data-run]')) {
    const list = coming.get(Number(mark.dataset['run']));
    const place = mark.parentElement!;
    if (!list) continue;
    const now: Shown = { ...list, place, blocks: [], parts: [mark], drawn: new Set(), columns: 0, per: 0, tall: 0 };
    shown.set(place, now);
    build(now);
    sizes ??= new ResizeObserver(resized);
    sizes.observe(place);
  }
}

/**
 * The element of an item, which is drawn if it wasn't. Only long lists under `root` are looked through. Where the same
 * item is in a list several times, the one at the place `at` is meant.
 */
export function reveal(root: Node, key: TrackId, at = 0): HTMLElement | undefined {
  for (const list of shown.values()) {
    if (!root.contains(list.place)) continue;
    let i = at < list.count && list.key(at) === key ? at : 0;
    while (i < list.count && list.key(i) !== key) i++;
    if (i === list.count) continue;
    const block = Math.floor(i / list.per);
    drawBlock(list, block);
    return list.blocks[block]!.children[i % list.per] as HTMLElement;
  }
  return undefined;
}

/** The keys of the whole long list around an element, and the place of the element's item among them. */
export function listAround(element: Element): { keys: TrackId[]; at: number } | undefined {
  const block = element.closest<HTMLElement>('.run');
  const list = block && shown.get(block.parentElement!.parentElement!);
  if (!list) return undefined;
  const inBlock = [...block.children].findIndex((item) => item.contains(element));
  return {
    keys: Array.from({ length: list.count }, (_, i) => list.key(i)),
    at: list.blocks.indexOf(block) * list.per + inBlock,
  };
}

/** Divides the list into blocks of whole lines. The first one shows how high they are, before the others cost time. */
function build(list: Shown): void {
  const { display, gridTemplateColumns } = getComputedStyle(list.place);
  const grid = display === 'grid';
  list.columns = grid ? gridTemplateColumns.split(' ').length : 1;
  list.per = list.columns * Math.max(1, Math.round(BLOCK / list.columns));
  list.place.style.setProperty('--columns', String(list.columns));
  list.drawn.clear();
  const boxes = (name: string, length: number) =>
    Array.from({ length: Math.ceil(length) }, () => {
      return Object.assign(document.createElement('div'), { className: grid ? `${name} in-grid` : name });
    });
  const blocks = boxes('run', list.count / list.per);
  const parts = boxes('part', blocks.length / PART);
  const [first, ...others] = list.parts;
  for (const part of others) part.remove();
  Object.assign(list, { blocks, parts });
  first!.replaceWith(parts[0]!);
  parts[0]!.append(blocks[0]!);
  drawBlock(list, 0);
  measure(list);
  const { top } = blocks[0]!.getBoundingClientRect();
  for (let i = 1; i < blocks.length; i++) emptyBlock(list, i);
  follow(list, top);
  parts.forEach((part, i) => {
    part.append(...blocks.slice(i * PART, (i + 1) * PART));
  });
  parts[0]!.after(...parts.slice(1));
}

function measure(list: Shown): void {
  const height = list.blocks[0]!.offsetHeight;
  const gap = Number.parseFloat(getComputedStyle(list.place).rowGap) || 0;
  list.tall = height && height + gap;
  list.place.style.setProperty('--run', `${height}px`);
  list.place.style.setProperty('--part', `${PART * list.tall - gap}px`);
  list.place.style.setProperty('--run-line', `${(list.tall * list.columns) / list.per}px`);
}

/**
 * Draws what is in sight at once. What is near follows block by block, one with each picture on the screen, so that no
 * picture is late while the list is scrolled. What is far goes as quickly as the new comes. Answers whether anything is new.
 */
function follow(list: Shown, top = list.blocks[0]!.getBoundingClientRect().top): boolean {
  const { blocks, drawn, tall } = list;
  if (!tall) return false;
  const last = blocks.length - 1;
  const span = (around: number) => ({
    from: Math.max(0, Math.floor((-around - top) / tall)),
    to: Math.min(last, Math.floor((innerHeight + around - top) / tall)),
  });
  const held = blocks.indexOf(document.activeElement?.closest<HTMLElement>('.run') as HTMLElement);
  // The Tab key comes into the list from both ends, and leaves an item for the ones beside it.
  const wanted = new Set([0, last, ...(held < 0 ? [] : [held - 1, held + 1])]);
  const sight = span(0);
  for (let i = sight.from; i <= sight.to; i++) wanted.add(i);
  const news = [...wanted].filter((i) => blocks[i] && !drawn.has(i));

  const near = span(NEAR);
  const coming: number[] = [];
  for (let i = near.from; i <= near.to; i++) if (!wanted.has(i) && !drawn.has(i)) coming.push(i);
  const going = [...drawn].filter(
    (i) => (i < near.from - STAY || i > near.to + STAY) && !wanted.has(i) && !blocks[i]!.querySelector(KEPT),
  );
  if (news.length === 0) news.push(...coming.splice(0, 1));
  for (const i of news) drawBlock(list, i);
  for (const i of going.splice(0, news.length || 1)) emptyBlock(list, i);
  if (coming.length + going.length > 0) next ||= requestAnimationFrame(followAll);
  return news.length > 0;
}

function drawBlock(list: Shown, at: number): void {
  if (list.drawn.has(at)) return;
  list.drawn.add(at);
  const block = list.blocks[at]!;
  const from = at * list.per;
  const length = Math.min(list.per, list.count - from);
  block.classList.remove('far');
  block.hidden = false;
  block.innerHTML = html`${Array.from({ length }, (_, i) => list.draw(from + i))}`.text;
  layOut(block);
  const headings = list.place.querySelectorAll(':scope > [role=row]').length;
  [...block.children].forEach((item, i) => {
    if (item.role === 'row') item.ariaRowIndex = String(headings + from + i + 1);
    else if (item.role) Object.assign(item, { ariaPosInSet: String(from + i + 1), ariaSetSize: String(list.count) });
  });
  if (block.firstElementChild?.role === 'row') list.place.ariaRowCount = String(headings + list.count);
}

function emptyBlock(list: Shown, at: number): void {
  list.drawn.delete(at);
  const { columns, per } = list;
  const lines: string[] = [];
  for (let i = at * per; i < Math.min(list.count, (at + 1) * per); i++) {
    lines.push(list.name(i), (i + 1) % columns ? ' ' : '\n');
  }
  const block = list.blocks[at]!;
  block.textContent = lines.join('');
  block.classList.add('far');
  block.hidden = 'until-found';
}

function followAll(): void {
  cancelAnimationFrame(next);
  next = 0;
  let news = false;
  for (const list of shown.values()) news = (list.place.isConnected && follow(list)) || news;
  if (news) paint('playing');
}

/** Another width can mean other columns and another height of the items; a list that was hidden has none before. */
function resized(changed: ResizeObserverEntry[]): void {
  for (const { target } of changed) {
    const list = shown.get(target);
    if (!list) continue;
    const { display, gridTemplateColumns } = getComputedStyle(target);
    if (!list.tall || (display === 'grid' && gridTemplateColumns.split(' ').length !== list.columns)) build(list);
    else measure(list);
  }
  followAll();
}

onEvent('scroll', '*', followAll);
onEvent('focusin', '.run > *', followAll);
onResize(followAll);
