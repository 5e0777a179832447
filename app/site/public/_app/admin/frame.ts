// The frame around every section: the header, the tabs, and the panel with the tab that the address names.
import { html, type Markup } from '../../../../common/html.ts';
import { t } from '../shared/texts.ts';
import { drawNotes } from './notes.ts';
import { afterPress } from './press.ts';
import { type Part, registered, type Tab } from './registry.ts';
import { type AdminState, S } from './state.ts';
import { keepTyped, putBackTyped, withFocusKept } from './typing.ts';

/** The main tabs with the keys of their names, in their order. */
const MAIN = {
  site: 'studio.tab.site',
  songs: 'studio.tab.songs',
  albums: 'studio.tab.albums',
  usage: 'studio.tab.usage',
};
/** Names of tabs in older addresses. */
const FORMER: Record<string, string> = {
  tracks: 'songs',
  upload: 'songs',
  stats: 'site',
  analysis: 'site',
  menu: 'menus',
};

const $ = (id: string) => document.getElementById(id)!;

/** The tab in the panel. */
let shown: Tab | undefined;

/** Draws everything from the state. Nothing happens while the artist is logged out. */
export function render(): void {
  const { state } = S;
  if (!state || afterPress(render)) return;
  const tab = tabOfAddress(state);
  drawHeader(state);
  drawTabs(tab);
  if (tab) drawPanel(tab, state);
  drawNotes(state);
}

/** Draws one card alone, if it is on the page. */
export function renderCard(id: string): void {
  const card = [...registered.cards.values()].flat().find((one) => one.id === id);
  const element = document.getElementById(`card-${id}`);
  if (!card || !element || !S.state || afterPress(render)) return;
  const { state } = S;
  keepTyped(element, `card ${id}`);
  withFocusKept(element, () => {
    element.innerHTML = card.draw?.(state).text ?? '';
    putBackTyped(element, `card ${id}`);
  });
  card.after?.(element);
}

/** Shows a tab, as a press on its name does. It is on the page when this returns. */
export function openTab(id: string): void {
  location.hash = id;
  render();
}

/** Another address, by a link or the browser's buttons. */
export function followAddress(): void {
  S.tab = location.hash.slice(1);
  if (S.tab !== shown?.id) render();
}

/** Takes the panel's content away. What was being typed there comes back with the tab. */
export function clearPanel(content = html``): void {
  const panel = $('panel');
  if (shown && panel.dataset['tab'] === shown.id) keepTyped(panel, shown.id);
  delete panel.dataset['tab'];
  panel.innerHTML = content.text;
}

export function drawTabs(tab = shown): void {
  const { state } = S;
  if (!state) return;
  const there = registered.tabs.filter((one) => isThere(one, state));
  const top = tab && topOf(tab);
  const main = Object.entries(MAIN).filter(([id]) => there.some((one) => topOf(one) === id));
  const sub = there.filter((one) => topOf(one) === top);
  const bar = $('tabs');
  withFocusKept(bar, () => {
    bar.innerHTML = html`<div class="maintabs">${main.map(([id, label]) => link(id, label, id === top))}</div>${
      sub.length > 1 && html`<div class="subtabs">${sub.map((one) => link(one.id, one.label, one === tab, one))}</div>`
    }`.text;
  });
  // On a phone the row scrolls.
  for (const on of bar.querySelectorAll<HTMLElement>('.subtabs .on')) {
    on.parentElement!.scrollLeft = on.offsetLeft - on.parentElement!.offsetLeft - 16;
  }
}

function link(id: string, label: string, isOpen: boolean, { help, news }: Partial<Tab> = {}): Markup {
  const hint = news?.();
  return html`<a href="#${id}" class="${isOpen ? 'on' : ''}" ${isOpen && html`aria-current="page"`} ${
    help && html`data-help="${help}" data-help-after`
  }>${t(label)}${hint && html`<i class="dot" role="img" title="${t(hint)}" aria-label="${t(hint)}"></i>`}</a>`;
}

function drawHeader({ site, domain, multi, account }: AdminState): void {
  $('site-name').textContent = site.name || t('admin.title');
  $('acct-email').textContent = account?.email ?? '';
  $('acct-email').hidden = !account?.email;
  ($('view-site') as HTMLAnchorElement).href = `${(domain.public || domain.origin || '').replace(/\/+$/, '')}/`;
  $('sw-wrap').hidden = !multi || !registered.actions.has('sw-open');
  $('sw-btn').textContent = `${t('sw.now', { name: site.name ?? '' })} ▾`;
}

/** Drawn again, a tab keeps its place on the page. */
function drawPanel(tab: Tab, state: AdminState): void {
  const panel = $('panel');
  const before = shown;
  const isSame = panel.dataset['tab'] === tab.id;
  const scrolled = scrollY;
  if (before && before !== tab) before.leave?.();
  if (before && panel.dataset['tab'] === before.id) keepTyped(panel, before.id);
  shown = tab;
  const cards = registered.cards.get(tab.id) ?? [];
  withFocusKept(panel, () => {
    Object.assign(panel.dataset, { tab: tab.id, group: topOf(tab) });
    panel.innerHTML = html`${tab.draw?.(state)}${cards.map((card) => cardMarkup(card, state))}`.text;
    putBackTyped(panel, tab.id);
  });
  if (isSame) scrollTo({ top: scrolled, behavior: 'instant' });
  tab.after?.(panel);
  for (const card of cards) card.after?.($(`card-${card.id}`));
}

function cardMarkup({ id, draw }: Part, state: AdminState): Markup {
  return html`<section class="card" id="card-${id}">${draw?.(state)}</section>`;
}

/** The first tab stands in for names that no tab has. */
function tabOfAddress(state: AdminState): Tab | undefined {
  S.tab = location.hash.slice(1) || S.tab;
  const now = Object.hasOwn(FORMER, S.tab) ? FORMER[S.tab] : undefined;
  if (now) {
    S.tab = now;
    history.replaceState(history.state, '', `#${now}`);
  }
  const there = registered.tabs.filter((tab) => isThere(tab, state));
  return there.find(({ id }) => id === S.tab) ?? there[0];
}

function isThere({ multi }: Tab, state: AdminState): boolean {
  return !multi || state.multi !== null;
}

function topOf({ id, group }: Tab): string {
  return group ?? id;
}
