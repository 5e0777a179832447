// The charts: a hundred ranks at a time, for a place, a genre and a mood.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { genreMains, gl, mainOf, ml } from '../frame/catalog.ts';
import { chipRow, setTint } from '../frame/fragments.ts';
import { GENRE_TINT } from '../frame/layout.ts';
import { current, go } from '../frame/nav.ts';
import { afterRender, onEvent, type ViewRecord, view } from '../frame/registry.ts';
import { LANG, S } from '../frame/state.ts';
import { countryName, flag, num, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { type RankEntry, trackRows } from '../views/cards.ts';
import { perCatalog } from '../views/percatalog.ts';
import { type ChartRecord, type Choice, choose } from './choice.ts';
import {
  chartRows,
  cxIndex,
  cxLoad,
  cxScopes,
  homeNeedsFile,
  langName,
  myCountry,
  myLang,
  type Ranks,
} from './files.ts';
import { byCount, chRenumber } from './ranks.ts';
import './pick.ts';

/** Ranks on one page. */
const CH_PER = 100;

/**
 * Draws from what is at hand and asks for nothing itself. `choose` settles the chart, `chartRows`
 * gives its ranks, `filtered` narrows them, and one page of the result is shown. Missing data is
 * asked for after the drawing, and its arrival draws the view again.
 */
function vCharts(v: ChartRecord): Markup {
  const chosen = choose(v);
  const { g, sub, mood, base, pd } = chosen;
  const ranks = chartRows(pd, base.k, base.sc);
  const { rows, subs, moods } = filtered(ranks.rows, chosen);
  // A genre that is not among the main ones has index -1 and takes the first tint; more genres
  // than tints start over from the first.
  if (g) setTint(GENRE_TINT[Math.max(0, genreMains().indexOf(g)) % GENRE_TINT.length]);

  const pages = Math.max(1, Math.ceil(rows.length / CH_PER));
  // A page beyond the end becomes the last one: 250 rows make 3 pages, so page 7 turns into page 2
  // with rows 200 to 249. An empty list still counts as one page, which keeps the upper bound at
  // 0.
  const p = Math.min(pages - 1, Math.max(0, v.p ?? 0));
  const shown = rows.slice(p * CH_PER, (p + 1) * CH_PER);
  // The period that the record asks for goes before the one that was found, so a detour over a
  // chart without it doesn't lose it. `chosen` has no page, so any change that doesn't name one
  // leads to the first page.
  const to: Link = (change) => link({ ...chosen, ...(v.pd && { pd: v.pd }), ...change });
  const pager = (isTop: boolean) => pages > 1 && pagerOf(rows, p, pages, to, isTop);

  return html`${head(chosen, ranks.date, rows.length, to, pager(true))}
    <div class="ch-rows">${chipRow(scopeChips(chosen, to))}${chipRow(genreChips(g, to))}${
      g && (subs.length > 0 || sub) && chipRow(subChips(chosen, subs, to))
    }</div>
    ${
      shown.length
        ? html`${trackRows(
            shown.map(({ id }) => id),
            {
              ctx: 'chart:0',
              ranks: shown,
              mood: { cur: mood, label: mood ? ml(mood) : t('charts.mood'), list: moods },
            },
          )}<div class="more">${pager(false)}</div>`
        : nothing(ranks.state, mood, to)
    }`;
}

/** What is left of a chart for a genre, a sub-genre and a mood, and which of the last two it has to offer. */
function filtered(all: RankEntry[], { g, sub, mood, base }: Choice) {
  const song = ({ id }: RankEntry) => S.tr.get(id);
  let rows = all;
  // A genre's own chart needs no sifting. In other charts a song belongs to a genre only through
  // the first of its genres, so one that has it in second place drops out.
  if (g && base.k !== 'genre') rows = rows.filter((row) => mainOf(song(row)?.g?.[0] ?? '') === g);
  // Counted before the sub-genre is applied, so that its siblings stay on offer. The moods below
  // are likewise counted after the sub-genre but before the mood.
  const subs = g
    ? byCount(rows.flatMap((row) => (song(row)?.g ?? []).filter((key) => key !== g && mainOf(key) === g)))
    : [];
  if (sub) rows = rows.filter((row) => song(row)?.g?.includes(sub));
  const moods = byCount(rows.flatMap((row) => song(row)?.m ?? []));
  if (mood) rows = rows.filter((row) => song(row)?.m?.includes(mood));
  // Each filter makes a new array, so the same array means that nothing was applied, and the chart
  // keeps its own ranks, gaps included. Otherwise what was 3 and 8 becomes 1 and 2.
  return { rows: rows === all ? all : chRenumber(rows), subs, moods };
}

// ---- links within the charts: everything that was chosen stays, but for the change

type Link = (change: ChartRecord) => Markup;

/**
 * Writes the choice as data attributes, which `from` below reads back into a record. Empty values
 * are left out, and so is the global scope, since `choose` falls back to it. Page 0 is written,
 * because as text it is not empty.
 */
function link({ k, sc, g, sub, mood, pd, p }: ChartRecord): Markup {
  const data = Object.entries({
    k: k === 'global' ? '' : k,
    sc,
    g,
    sub,
    mood,
    pd,
    p: p === undefined ? '' : String(p),
  });
  return html`data-open="charts"${data.map(([name, value]) => value && html` data-${name}="${value}"`)}`;
}

function chip(on: boolean, attributes: Insertable, inner: Insertable, cls = ''): Markup {
  return html`<button class="chip ${cls}${on && ' on'}" ${attributes} aria-pressed="${String(on)}">${inner}</button>`;
}

// ---- title and tools

const SCOPE_TEXT: Record<string, string> = { country: 'cc', language: 'lang', rising: 'rising' };

function head(chosen: Choice, date: string, count: number, to: Link, pager: Insertable): Markup {
  const { k, sc, g, sub, mood, pd, periods } = chosen;
  const names = [scopeName(k, sc), ...(g ? [gl(g)] : []), ...(sub ? [gl(sub)] : [])];
  // The key is made of scope and depth: a country with a genre gives `charts.sg.cc_g`, with a
  // sub-genre `charts.sg.cc_gs`. Testing the sub-genre first is enough, as `choose` drops one that
  // has no genre.
  const about = t(`charts.sg.${SCOPE_TEXT[k] ?? 'all'}${sub ? '_gs' : g ? '_g' : ''}`, {
    genre: gl(g),
    sub: gl(sub),
    country: names[0],
    language: names[0],
  });
  const day = dayName(date);
  // A chart that is still on its way has no date, so the line names the period alone.
  const when = day ? t(`charts.${pd}`, { d: day }) : t(`charts.${pd}_only`);
  return html`<header class="ch-head"><h1 class="crumb"><a role="link" tabindex="0" data-open="charts">${t('menu.charts')}</a>${names.map(
    (name, i) =>
      html`<span>›</span>${i === 0 && k === 'country' && flag(sc)}${
        i < names.length - 1 ? html`<em>${name}</em>` : html`<b>${name}${mood && ` · ${ml(mood)}`}</b>`
      }`,
  )}</h1>${
    periods.length > 1 &&
    html`<div class="seg" role="group">${periods.map(
      (one) =>
        html`<button class="${one === pd && 'on'}" ${to({ pd: one })} aria-pressed="${String(one === pd)}">${t(`charts.p_${one}`)}</button>`,
    )}</div>`
  }<p class="muted">${about}${mood && ` (${ml(mood)})`}</p><p class="ch-when">${when}${
    count > 0 && ` · ${t('songs', { n: num(count) })}`
  }</p>${pager}</header>`;
}

function scopeName(k: string, sc: string): string {
  if (k === 'country') return countryName(sc.toUpperCase());
  return k === 'language' ? langName(sc) : t(`charts.${k}`);
}

/** The day of a chart, which is a day of the world's clock. */
function dayName(date: string): string {
  // Read and written in UTC. In the local zone, midnight would fall on the day before for anyone
  // west of Greenwich.
  const at = new Date(`${date}T00:00:00Z`);
  // An empty date ends up here too, because the time alone can't be parsed.
  if (Number.isNaN(at.getTime())) return '';
  return at.toLocaleDateString(LANG, { month: 'long', day: 'numeric', timeZone: 'UTC' });
}

/** The pages by their ranks. The upper buttons keep the keyboard's place; from below the next page begins at its top. */
function pagerOf(rows: readonly RankEntry[], p: number, pages: number, to: Link, isTop: boolean): Markup {
  // Takes the ranks from the rows and not from their positions, since a chart from a file can have
  // gaps. The last page ends with the last row: of 250 rows, page 2 covers rows 200 to 249. The
  // page must exist, or there is no row to read.
  const ranks = (page: number) => {
    const [first, last] = [rows[page * CH_PER]!, rows[Math.min(rows.length, (page + 1) * CH_PER) - 1]!];
    return `${num(first.r)}–${num(last.r)}`;
  };
  // `there` guards the call of `ranks`, as the neighbour of the first or last page has no rows.
  // Only the upper pager gets ids, because both pagers can be in the page at once and ids must not
  // repeat.
  const step = (by: -1 | 1) => {
    const page = p + by;
    const there = page >= 0 && page < pages;
    return html`<button class="ibtn" ${isTop && html`id="ch-${by}"`} ${to({ p: page })} data-same="1" ${
      there ? html`aria-label="${t('charts.page')} ${ranks(page)}"` : html`disabled aria-label="${t('charts.page')}"`
    }>${icon(by < 0 ? 'i-back' : 'i-fwd')}</button>`;
  };
  return html`<div class="pager">${step(-1)}<span class="pick"><select data-chpage="${isTop ? 'top' : 'end'}" aria-label="${t('charts.page')}">${Array.from(
    { length: pages },
    (_, page) => html`<option value="${page}" ${page === p && html`selected`}>${ranks(page)}</option>`,
  )}</select>${icon('i-chev')}</span>${step(1)}</div>`;
}

// ---- rows of chips

function scopeChips({ k, sc }: Choice, to: Link): Markup {
  // The chip of a kind has three forms. Without any chart of the kind there is none, which is also
  // so until the index is known. Without a scope of the listener's own it is one button that opens
  // the menu. Otherwise it has two halves: the arrow opens the menu, and the name leads to that
  // chart, or opens the menu too if the chart is already shown.
  const scoped = (kind: 'country' | 'language', own: string, name: (scope: string) => Insertable) => {
    if (cxScopes(kind).length === 0) return '';
    const scope = k === kind ? sc : own;
    const choosing = t(kind === 'country' ? 'charts.pick_country' : 'charts.pick_lang');
    const pick = html`data-cxpick="${kind}" aria-haspopup="true"`;
    if (!scope) return html`<button class="chip" ${pick}>${t(`charts.${kind}`)}${icon('i-chev')}</button>`;
    return html`<span class="chip halves${k === kind && ' on'}"><button ${
      k === kind ? pick : to({ k: kind, sc: scope })
    } aria-pressed="${String(k === kind)}">${name(scope)}</button><button class="down" ${pick} title="${choosing}" aria-label="${choosing}">${icon('i-chev')}</button></span>`;
  };
  return html`${chip(k === 'global', to({ k: 'global', sc: '' }), t('charts.global'))}${scoped(
    'country',
    myCountry(),
    (scope) => html`${flag(scope)}${countryName(scope.toUpperCase())}`,
  )}${scoped('language', myLang(), langName)}${
    cxScopes('rising').length > 0 && chip(k === 'rising', to({ k: 'rising', sc: '' }), t('charts.rising'))
  }`;
}

/**
 * Goes by the first genre of each song, the same test as in `filtered`, so that genres without
 * such a song get no chip.
 */
const genresPresent = perCatalog(() => {
  const first = new Set((S.snap?.tracks ?? []).map((track) => track.g?.[0] ?? ''));
  return new Set([...first].map(mainOf));
});

function genreChips(chosen: string, to: Link): Markup {
  // A change of genre clears the sub-genre, which belongs to the old one. The number in `data-gt`
  // is the place among all main genres, so it doesn't shift when chips are left out, and it is the
  // same index that picks the tint in `vCharts`.
  return html`${chip(!chosen, to({ g: '', sub: '' }), t('genre.all'))}${genreMains().map(
    (g, i) => genresPresent().has(g) && chip(g === chosen, html`${to({ g, sub: '' })} data-gt="${i}"`, gl(g), 'gt'),
  )}`;
}

function subChips({ g, sub }: Choice, offered: readonly string[], to: Link): Markup {
  // A chosen sub-genre without songs in this chart, say after a change of country, is put in
  // front. Without it no chip would show what empties the list.
  const all = sub && !offered.includes(sub) ? [sub, ...offered] : offered;
  return html`${chip(!sub, to({ sub: '' }), t('genre.all_of', { g: gl(g) }))}${all.map((one) =>
    chip(one === sub, to({ sub: one }), gl(one)),
  )}`;
}

// ---- without songs

function nothing(state: Ranks['state'], mood: string, to: Link): Markup {
  if (state === 'wait') {
    return html`<div class="empty" role="status"><div class="spin"></div><p>${t('charts.loading')}</p></div>`;
  }
  // `fail` means the chart can't be had; otherwise it is there but no song is left. If a mood is
  // set, the button takes it away and keeps the rest of the choice.
  return html`<div class="empty">${icon('i-chart')}<p>${t(state === 'fail' ? 'charts.unavail' : 'charts.empty')}</p>${
    mood && html`<button class="btn sm" ${to({ mood: '' })}>${t('charts.mood_all')}</button>`
  }</div>`;
}

// ---- in the page

view<ChartRecord>('charts', vCharts, {
  menu: { icon: 'i-chart', at: 20 },
  // Attributes arrive as text. A missing or unreadable page becomes 0.
  from: ({ k, sc, pd, g, sub, mood, p }) => ({ k, sc, pd, g, sub, mood, p: Number(p) || 0 }),
  inPlace: ({ same }) => same === '1',
});

// Both pagers' menus come through here. The option's value is the page counted from 0, so it goes
// into the record as a number.
onEvent<HTMLSelectElement>('change', '[data-chpage]', ({ value }) => go({ ...current(), p: Number(value) }, true));

// Runs after each drawing, and an arriving answer draws again. This comes to rest because
// `cxIndex` and `cxLoad` return at once for what is known, on its way or found to be missing.
// Choosing anew here asks for the very chart that was drawn, and once the index has come, the next
// round may settle on a better one.
afterRender(({ record }: { record: ViewRecord & ChartRecord }) => {
  if (record.name === 'charts') {
    const { pd, base } = choose(record);
    void cxIndex();
    void cxLoad(pd, base.k, base.sc);
  } else if (record.name === 'home' && homeNeedsFile()) {
    // Home needs the file only while the catalog has no global chart or an empty one.
    void cxIndex();
    void cxLoad('daily', 'global', '');
  }
});
