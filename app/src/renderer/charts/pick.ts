// The menus of the charts: a country, a language or a mood out of many.
import { html, type Markup } from '../../../common/html.ts';
import { ml } from '../frame/catalog.ts';
import { closePop, openPop, placeUnder, popOf } from '../frame/dialogs.ts';
import { current, go } from '../frame/nav.ts';
import { onAttribute, type ViewRecord } from '../frame/registry.ts';
import { CC, LANG, saveSet } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { countryName, flag, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { type ChartRecord, choose } from './choice.ts';
import { cxScopes, langName, myCountry, myLang } from './files.ts';

type Kind = 'country' | 'language';

/** What stands first in the menus, after the listener's own. */
const CX_POP_CC = 'us kr jp gb de fr br in id mx es ca au tw ph vn th it tr ru'.split(' ');
const CX_POP_LG = 'en ko ja es pt zh fr de id hi vi th tr ru it'.split(' ');

/**
 * The listener's own code stands at the head of `first` and may occur again later in it. That does
 * no harm, because `cxPick` goes by `indexOf`, which finds the earlier place.
 */
const KINDS = {
  country: {
    first: [CC.toLowerCase(), ...CX_POP_CC],
    mine: myCountry,
    // Scopes are lower-case codes like `us`, while `countryName` is given them in upper case.
    name: (code: string) => countryName(code.toUpperCase()),
    sign: flag,
    title: 'charts.pick_country',
    // The store is written before the promise is returned, so `myCountry` already answers with the
    // new code when the click handler draws the charts right after this call.
    keep: (code: string) => {
      store.set('chCountry', code);
      return saveSet({ chartCountry: code });
    },
  },
  language: {
    first: [LANG.split('-')[0]!, ...CX_POP_LG],
    mine: myLang,
    name: langName,
    sign: (code: string) => html`<span class="lc">${code.toUpperCase()}</span>`,
    title: 'charts.pick_lang',
    keep: (code: string) => {
      store.set('chLang', code);
      return saveSet({ chartLang: code });
    },
  },
};

/** Opens the menu of all countries or languages that have a chart. */
function cxPick(kind: Kind, button: HTMLElement): void {
  const { first, mine, name, sign, title } = KINDS[kind];
  const collator = new Intl.Collator(LANG);
  // Codes outside `first` all get the same place behind it, so the collator sorts them by name.
  // With `de` as the listener's language, `de` gets 0, `en` 1, and `sv` gets 16, the length of the
  // list.
  const place = (code: string) => (first.includes(code) ? first.indexOf(code) : first.length);
  const choices = cxScopes(kind)
    .map((code) => ({ code, name: name(code) }))
    .sort((a, b) => place(a.code) - place(b.code) || collator.compare(a.name, b.name));

  const { k, sc } = chartOnScreen();
  // The tick goes to the scope on screen if the charts show this kind, otherwise to the listener's
  // own, which may be empty and then ticks nothing.
  const now = k === kind ? sc : mine();
  // `wanted` has to be in lower case already. It may match the name or the code, and an empty one
  // lets every choice through.
  const list = (wanted: string) =>
    html`${choices
      .filter((choice) => `${choice.name} ${choice.code}`.toLowerCase().includes(wanted))
      .map((choice) =>
        entry(kind, choice.code, html`${sign(choice.code)}<b class="cut">${choice.name}</b>`, choice.code === now),
      )}`;
  const pop = openPop(
    html`<div class="cx-find">${icon('i-search')}<input class="field" type="text" autocomplete="off" spellcheck="false" placeholder="${t(title)}" aria-label="${t('charts.search')}"></div><div>${list('')}</div>`,
    button,
    'cx',
  );
  placeUnder(pop, button.closest('.chip')!);
  const field = pop.querySelector('input')!;
  field.addEventListener('input', () => {
    // Only the list below is replaced. Drawing the whole menu again would take the focus and the
    // typed text from the field.
    pop.lastElementChild!.innerHTML = list(field.value.trim().toLowerCase()).text;
  });
  field.addEventListener('keydown', (event) => {
    // While an input method is composing, Enter confirms the characters and must not pick an
    // entry.
    if (event.isComposing) return;
    if (event.key !== 'Enter' && event.key !== 'ArrowDown') return;
    event.preventDefault();
    // The search row holds no button, so this is the first entry left by the filter, or null when
    // nothing matches.
    const top = pop.querySelector('button');
    if (event.key === 'Enter') top?.click();
    else top?.focus();
  });
}

function moodPick(moods: readonly string[], anchor: HTMLElement): void {
  const { mood = '' } = current() as ChartRecord;
  // The empty key stands for all moods, so its line is ticked when the record has no mood.
  const line = (key: string, text: string) => entry('mood', key, html`<b class="cut">${text}</b>`, key === mood);
  placeUnder(
    openPop(html`${line('', t('charts.mood_all'))}${moods.map((key) => line(key, ml(key)))}`, anchor, 'cx mood'),
    anchor,
  );
}

function entry(kind: Kind | 'mood', value: string, inner: Markup, on: boolean): Markup {
  return html`<button data-cxset="${value}" data-kind="${kind}" ${on && html`aria-current="true"`}>${inner}${on && icon('i-check')}</button>`;
}

/**
 * The choice is resolved, but the period stays as the record has it. If weekly was asked for and
 * this chart is only daily, the next chart is asked for weekly again. Outside the charts there is
 * nothing to carry over.
 */
function chartOnScreen(): ChartRecord {
  const record: ViewRecord & ChartRecord = current();
  return record.name === 'charts' ? { ...choose(record), pd: record.pd } : {};
}

/** Whether the button's own menu is open. Both halves of a chip open the same one. */
const isOpen = (button: HTMLElement) => popOf()?.closest('.chip, .mood') === button.closest('.chip, .mood');

onAttribute('data-cxpick', (button) => {
  if (isOpen(button)) closePop();
  else cxPick(button.dataset['cxpick'] as Kind, button);
});

onAttribute('data-cxmood', (button) => {
  // Splitting an empty attribute gives one empty string, which would otherwise become a second
  // line with an empty key.
  if (isOpen(button)) closePop();
  else moodPick(button.dataset['cxmood']!.split(',').filter(Boolean), button);
});

onAttribute('data-cxset', ({ dataset }) => {
  const value = dataset['cxset']!;
  const kind = dataset['kind'] as Kind | 'mood';
  closePop();
  // A mood changes only the record on screen. The page goes back to 0 because the filtered list
  // has other pages.
  if (kind === 'mood') return go({ ...current(), mood: value, p: 0 }, true);
  // The file is only for fetching ahead.
  KINDS[kind].keep(value).catch(() => {});
  // This has to be read before `go` changes the current record. Genre, sub-genre and mood survive
  // the change of place; the page is left out, so the new chart opens at its first.
  const { g, sub, mood, pd = 'daily' } = chartOnScreen();
  go({ name: 'charts', k: kind, sc: value, g, sub, mood, pd });
});
