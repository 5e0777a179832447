// The pieces of the guestbook: messages, the songs they are about, and the pages.
import { html, type Markup } from '../../../../common/html.ts';
import type { PublicPost } from '../../../src/guestbook/post-types.ts';
import { icon } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { page, smallPicture } from './page.ts';

const GROUP = 10;

export function gbPostHtml(post: PublicPost): Markup {
  const { at, secret, text, track, mv, reply, edited_at } = post;
  // A secret message that comes without its text shows only a lock, a note and the time, with no
  // name. One that comes with its text is drawn in full below.
  if (secret && !text) {
    return html`<li class="tvr-gb-secret">${icon('lock')}<span>${t('gb.secret_hidden')}</span>${time(at)}</li>`;
  }
  const edited = edited_at && html`<span class="tvr-gb-edited" title="${when(edited_at)}">· ${t('gb.edited')}</span>`;
  return html`<li class="${mv && 'tvr-gb-member'}">${track && songCard(track)}<div class="tvr-gb-head">${
    mv ? memberOf(post) : html`<b>${nameOf(post)}</b>`
  }${time(at)}${edited}</div><p class="tvr-gb-text">${text}</p>${
    reply?.text &&
    html`<div class="tvr-gb-reply"><div class="tvr-gb-head"><b>${t('gb.artist_reply')}</b>${time(reply.at)}</div><p class="tvr-gb-text">${reply.text}</p></div>`
  }</li>`;
}

function nameOf({ n, name }: PublicPost): string {
  return n || name || '';
}

function memberOf(post: PublicPost): Markup {
  const { a, c, ar, secret } = post;
  const name = html`<b>${nameOf(post)}</b>`;
  // Spreading splits by code points, so a name that begins with an emoji gives the whole sign and
  // not half of it. An empty name gives a question mark.
  const first = [...nameOf(post)][0] ?? '?';
  // The picture carries the letter in `data-gb-av`, from which mendAvatars builds the substitute
  // if loading fails. Without a picture the letter is drawn at once.
  return html`${
    a
      ? html`<img class="tvr-gb-av" src="${a}" alt="" width="28" height="28" loading="lazy" referrerpolicy="no-referrer" data-gb-av="${first}">`
      : initial(first)
  }${c ? html`<a href="${c}" target="_blank" rel="noopener">${name}</a>` : name}<span class="tvr-gb-tag">${t(ar ? 'gb.artist' : 'gb.member')}</span>${
    secret && html`<span class="tvr-gb-tag">${icon('lock')}${t('gb.secret')}</span>`
  }`;
}

/** Stands in for a picture. */
function initial(letter: string): Markup {
  return html`<span class="tvr-gb-av" aria-hidden="true">${letter}</span>`;
}

/** The page's policy allows no handlers in the markup. */
export function mendAvatars(list: HTMLElement): void {
  // To be called right after the markup is put into the page, in the same run of script: the error
  // event of a picture comes later, so the listener is in time.
  for (const picture of list.querySelectorAll<HTMLElement>('[data-gb-av]')) {
    const replace = () => {
      picture.outerHTML = initial(picture.dataset['gbAv']!).text;
    };
    picture.addEventListener('error', replace, { once: true });
  }
}

/** A song that can be played where it is spoken of. */
export function songCard(id: string): Markup {
  const song = page.songs.get(id);
  // The song may be gone while messages about it remain. Its card then has neither an id nor a
  // play button.
  if (!song) {
    return html`<div class="tvr-song-card is-deleted"><span class="tvr-song-card-art"></span><span><b>${t('gb.deleted_song')}</b></span></div>`;
  }
  const { title, artist } = song;
  const picture = smallPicture(song);
  return html`<div class="tvr-song-card" data-id="${id}">${
    picture
      ? html`<img src="${picture}" alt="" width="44" height="44" loading="lazy">`
      : html`<span class="tvr-song-card-art"></span>`
  }<span><b>${title}</b><span class="tvr-song-card-by">${artist}</span></span><button type="button" class="tvr-tool" data-card-play="${id}" aria-label="${t('track.play', { title })}">${icon('play')}${icon('pause')}</button></div>`;
}

/** Ten pages at a time; the arrows lead to the nearest page of the ten before and after. */
export function gbPager(current: number, pages: number): Markup {
  if (pages <= 1) return html``;
  // Page 13 of 25: 12 / 10 rounds down to 1, so the group starts at 11 and ends at 20, and the
  // arrows lead to 10 and 21. Page 25 starts at 21 and `last` is held at 25.
  const first = Math.floor((current - 1) / GROUP) * GROUP + 1;
  const last = Math.min(pages, first + GROUP - 1);
  // Up to ten pages there are no arrows. With more, an arrow that leads to page 0 or past the end
  // stays in its place but is disabled.
  const arrow = (sign: string, label: string, to: number) =>
    pages > GROUP &&
    html`<button type="button" data-gb-page="${to}" aria-label="${label}"${(to < 1 || to > pages) && html` disabled`}>${sign}</button>`;
  const numbers = Array.from({ length: last - first + 1 }, (_, i) => first + i);
  // The guestbook view reads `aria-current` to ignore a press on the page already shown.
  const number = (n: number) =>
    html`<button type="button" data-gb-page="${n}"${n === current && html` class="is-on" aria-current="page"`}>${n}</button>`;
  return html`${arrow('‹', t('gb.prev'), first - 1)}${numbers.map(number)}${arrow('›', t('gb.next'), last + 1)}`;
}

function time(at: string): Markup {
  return html`<time datetime="${at}">${when(at)}</time>`;
}

function when(iso: string): string {
  const at = new Date(iso);
  // An unreadable time would otherwise be printed as "Invalid Date".
  if (Number.isNaN(at.getTime())) return '';
  try {
    return at.toLocaleString(TVR.lang, {
      year: 'numeric',
      month: 'short',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    });
  } catch {
    // Reached when the language tag is not one that the browser accepts, which makes
    // toLocaleString throw. The first 16 characters are the date with hours and minutes.
    return iso.slice(0, 16).replace('T', ' ');
  }
}
