// As whom the member writes: by their own name, or as one of their artists. The choice holds for all guestbooks.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { ArtistChannel } from '../../account/bridge.ts';
import { myArtists } from '../account/member.ts';
import { closePop, openPop, placeUnder, popOf, toast } from '../frame/dialogs.ts';
import { layOut } from '../frame/layout.ts';
import { render } from '../frame/nav.ts';
import { onAttribute } from '../frame/registry.ts';
import { LANG, S, tvr } from '../frame/state.ts';
import { store } from '../frame/store.ts';
import { num, t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { siteOfChannel } from '../side/panel.ts';
import { nameAvatar } from '../views/cards.ts';
import { answered, GB } from './books.ts';

const RECENT = 5;
const FOUND = 200;
const FAILED_MS = 3200;

/**
 * Error codes of the service and the text shown for each; `choose` has a general text for the
 * rest.
 */
const FAILURES: Record<string, string> = {
  'err.gb.verify': 'gb.verify_need',
  'err.not_found': 'gb.e.not_my_artist',
  login: 'gb.relogin',
  'err.rate_limited': 'gb.verify_rate',
};

/** Without an id it is the member. */
type Author = { id: string; name: string; title: string; photo: string };

/** The artists as whom the member can write. */
function artists(): Author[] {
  // A channel without a status counts as active, but one without a public id can't be offered,
  // because that id is what gets stored and sent.
  return myArtists()
    .filter(({ status, public_id }) => public_id && (status ?? 'active') === 'active')
    .map((channel) => {
      const id = channel.public_id!;
      return { id, name: channel.artist || channel.title || id, title: channel.title ?? '', photo: photoOf(channel) };
    });
}

function photoOf(channel: ArtistChannel): string {
  // The guestbook's own picture comes first, then that of the artist's site. `||` also passes over
  // an empty string, so an empty avatar falls through to the next source.
  const known = GB.me?.artists.find(({ site_id }) => site_id === channel.public_id);
  return known?.avatar || siteOfChannel(channel)?.i || '';
}

function member(): Author {
  // Without a guestbook profile both fields start empty, and the name then comes from the account.
  const { n = '', a = '' } = GB.me?.has ? GB.me : {};
  return { id: '', name: n || S.me?.name || '', title: '', photo: a };
}

/** The one chosen, as long as it is the member's. */
export function author(): Author {
  // The stored id is checked against the present artists on each call. If the artist is gone the
  // member writes, yet the id stays stored and holds again once the artist is back.
  const chosen = store.get('gbAs', '');
  return (chosen && artists().find(({ id }) => id === chosen)) || member();
}

export function writeAsMember(): void {
  // The empty string is the member's id, and `author` takes it for no choice.
  store.set('gbAs', '');
}

/** Who writes. Whoever has artists can choose here. */
export function authorLine(disabled: boolean): Markup {
  const { id, name, photo } = author();
  const who = html`<b class="cut">${name}</b><span>${t(id ? 'gb.artist' : 'gb.member')}</span>`;
  if (artists().length === 0) return html`<div class="gb-as">${nameAvatar(name, photo)}${who}</div>`;
  return html`<button class="gb-as" data-gbauthor aria-haspopup="true" ${disabled && html`disabled`}>${nameAvatar(name, photo)}<span>${t('gb.author')}</span>${who}${icon('i-chev')}</button>`;
}

function openAuthors(button: HTMLElement): void {
  const pop = openPop(
    html`<div class="cx-find">${icon('i-search')}<input class="field" type="text" autocomplete="off" spellcheck="false" placeholder="${t('gb.author_find')}" aria-label="${t('gb.author_find')}"></div><div>${rows('')}</div>`,
    button,
    'cx gb-authors',
  );
  const list = pop.lastElementChild as HTMLElement;
  layOut(list);
  placeUnder(pop, button);
  const field = pop.querySelector('input')!;
  // Only the list is replaced while typing, so the field keeps its focus and caret. `rows` expects
  // its text trimmed and in lower case, as it is made here.
  field.addEventListener('input', () => {
    list.innerHTML = rows(field.value.trim().toLowerCase()).text;
    layOut(list);
  });
  field.addEventListener('keydown', (event) => {
    // Enter that confirms a composed character, as in Korean or Japanese input, must not choose
    // anybody. Otherwise it clicks the first row, which goes the same way as a mouse click through
    // `data-gbas`.
    if (event.isComposing || event.key !== 'Enter') return;
    list.querySelector('button')?.click();
  });
}

function rows(wanted: string): Markup {
  const { compare } = new Intl.Collator(LANG, { sensitivity: 'base' });
  // `artists` builds a new array each time, so sorting in place disturbs nobody. With base
  // sensitivity, case and accents don't affect the order.
  const all = artists().sort((a, b) => compare(a.name, b.name));
  const now = author().id;
  const own = member();
  const row = (one: Author) => {
    const sign: Insertable = one.id === now ? icon('i-check') : !one.id && html`<span>${t('gb.member')}</span>`;
    return html`<button data-gbas="${one.id}" ${one.id === now && html`aria-current="true"`}>${nameAvatar(one.name, one.photo)}<b class="cut">${one.name}</b>${sign}</button>`;
  };
  if (wanted) {
    const has = (text: string) => text.toLowerCase().includes(wanted);
    // The cut comes after the sort, so a search with too many hits shows the first 200 by name.
    // The title is searched too, although the row shows only the name.
    const found = all.filter(({ name, title }) => has(name) || has(title)).slice(0, FOUND);
    return html`${has(own.name) && row(own)}${found.length ? found.map(row) : html`<p class="pop-n">${t('gb.author_none')}</p>`}`;
  }
  // Stored ids keep their order, newest first, and those no longer among the artists drop out. The
  // entries are the very objects of `all`, which is why `includes` can sort them out below.
  const recent = recentIds().flatMap((id) => all.find((one) => one.id === id) ?? []);
  const others = all.filter((one) => !recent.includes(one));
  // The number in the second heading counts the recent ones too: with 12 artists, 5 of them
  // recent, it says 12 above 7 rows.
  return html`${row(own)}${recent.length > 0 && html`<p class="pop-h">${t('gb.author_recent')}</p>${recent.map(row)}`}${
    others.length > 0 && html`<p class="pop-h">${t('gb.author_all')} · ${num(all.length)}</p>${others.map(row)}`
  }`;
}

function recentIds(): string[] {
  return store.list<string>('gbAsRecent', (id) => typeof id === 'string').slice(0, RECENT);
}

/** The service says whether the member may write as that artist. */
async function choose(id: string): Promise<void> {
  // Going back to the member needs no answer from the service, so it takes effect at once.
  if (!id) {
    writeAsMember();
    render();
    return;
  }
  toast(t('gb.author_switching'), 1200);
  const answer = await answered(tvr.gb.artist(id));
  // Nothing has been stored yet, so after a refusal the former author stays chosen.
  if (!answer.ok) {
    toast(t(FAILURES[answer.error] ?? 'gb.e.artist_pass'), FAILED_MS);
    return;
  }
  const { site_id, name, avatar, url } = answer;
  // The fresh entry replaces the artist's old one instead of joining it, and `photoOf` finds the
  // new avatar there at the next drawing.
  if (GB.me) {
    const others = GB.me.artists.filter((one) => one.site_id !== id);
    GB.me.artists = [...others, { site_id, name, avatar, url }];
  }
  store.set('gbAs', id);
  // Choosing moves an id to the front without repeating it: from a, b, c, d, e the choice of c
  // gives c, a, b, d, e, and that of f gives f, a, b, c, d.
  store.set('gbAsRecent', [id, ...recentIds().filter((one) => one !== id)].slice(0, RECENT));
  render();
}

// A second click on the button that opened the pop-up closes it.
onAttribute('data-gbauthor', (button) => (popOf() === button ? closePop() : openAuthors(button)));
onAttribute('data-gbas', ({ dataset }) => {
  // The pop-up closes before the service has answered; the outcome shows as a message or in the
  // redrawn view.
  closePop();
  void choose(dataset['gbas']!);
});
