// The guestbook as the artist sees it: who may write, and all messages, with the secret ones.
import { faultIn } from '../../../../../common/guestbook.ts';
import { html, type Markup } from '../../../../../common/html.ts';
import type { Post, PostPage } from '../../../../src/guestbook/post-types.ts';
import { fmtClock, fmtNum } from '../../shared/formats.ts';
import { icon } from '../../shared/icons.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import { api } from '../api.ts';
import { renderCard } from '../frame.ts';
import { fail, toast } from '../notices.ts';
import { action, card, change, onEvent, onLogout, tab } from '../registry.ts';
import { saveSite } from '../site/save.ts';
import { S, type SiteSettings, trackById } from '../state.ts';
import { sending } from '../typing.ts';
import './guestbook.css';

/**
 * Adds two fields to the shared state `S`. `loadGb` writes both together from one answer, and the
 * card, the pager and the reloads after a reply or a deletion read them. Logging out here removes
 * only `gb`.
 */
declare module '../state.ts' {
  interface Kept {
    /** The page shown last, and what was on it. */
    gbPage?: number;
    /**
     * Absent until the first answer. The card then shows the loading line, with no total and no
     * pager.
     */
    gb?: PostPage;
  }
}

/**
 * The radio buttons are drawn in this order. `Mode` is derived from the list, so a new mode makes
 * the compiler ask for its entry in `SAVED`; it also needs a text `gbadmin.mode_` plus its name.
 */
const MODES = ['open', 'members', 'off'] as const;
type Mode = (typeof MODES)[number];

const SAVED: Record<Mode, string> = {
  open: 'gbadmin.saved_on',
  members: 'gbadmin.saved_members',
  off: 'gbadmin.saved_off',
};

tab({
  id: 'guestbook',
  group: 'site',
  at: 40,
  label: 'studio.sec.gb',
  help: 'help.tab.guestbook',
  // Opens the page shown last, or page 1 the first time. Nobody awaits this load, so a failure has
  // to be handed to `fail` here.
  after: () => void loadGb(S.gbPage ?? 1).catch(fail),
});
onLogout(() => {
  delete S.gb;
});

// Who may write

card('guestbook', {
  id: 'gb-mode',
  at: 10,
  draw: ({ site, gb_remote }) => html`
    <h2 data-help="help.guestbook.title">${t('admin.tab.guestbook')}</h2>
    <div class="stack">
      ${gb_remote && html`<p class="warn">${icon('warn', 'sic')}${t('gbadmin.remote')}</p>`}
      <fieldset class="modes"><legend data-help="help.guestbook.on">${t('gbadmin.mode')}</legend>${MODES.map((mode) => choice(mode, modeOf(site)))}</fieldset>
      <p class="muted">${t('gbadmin.help')}</p>
    </div>`,
});

/**
 * A `guestbook` of false wins over whatever `gb_mode` says. Otherwise only 'members' restricts
 * writing: a missing or unknown `gb_mode` counts as 'open', and so does a missing `guestbook`.
 */
function modeOf({ guestbook, gb_mode }: SiteSettings): Mode {
  if (guestbook === false) return 'off';
  return gb_mode === 'members' ? 'members' : 'open';
}

/** What a mode is called stands before what it means. */
function choice(mode: Mode, chosen: Mode): Markup {
  // A text 'A — B — C' gives the name 'A' and the meaning 'B — C', since the rest is joined again.
  // A text without the dash is all name, and the muted part is left out.
  const [name, ...meaning] = t(`gbadmin.mode_${mode}`).split(' — ');
  return html`<label class="check"><input type="radio" name="gb-mode" value="${mode}" ${mode === chosen && html`checked`}><span>${name}${
    meaning.length > 0 && html` — <span class="muted">${meaning.join(' — ')}</span>`
  }</span></label>`;
}

change('[name="gb-mode"]', async (radio) => {
  const mode = radio.value as Mode;
  const group = radio.closest('fieldset')!;
  // The whole group is locked while saving, so a second choice cannot overtake the first.
  group.disabled = true;
  try {
    // Switching off sends no `gb_mode`; switching on sends both fields. If saving fails, the toast
    // is skipped, the group is unlocked and the error goes on to the caller.
    await saveSite(mode === 'off' ? { guestbook: false } : { guestbook: true, gb_mode: mode });
    toast(t(SAVED[mode]));
  } finally {
    group.disabled = false;
    // A control in a disabled fieldset cannot hold the focus, so this must come after unlocking.
    radio.focus({ preventScroll: true });
  }
});

// The messages

card('guestbook', {
  id: 'gb-posts',
  at: 20,
  draw() {
    const { gb } = S;
    return html`
    <h2 id="gb-head" data-help="help.guestbook.list">${t('gbadmin.list')}${gb && html` <span>(${fmtNum(gb.total)})</span>`}</h2>
    <div>
      <div id="gb-list">${gb ? listOf(gb) : html`<p class="muted">${t('admin.loading')}</p>`}</div>
      <div id="gb-pager" class="row">${gb && pager(gb)}</div>
    </div>`;
  },
});

function listOf({ posts }: PostPage): Markup {
  if (posts.length === 0) return html`<p class="muted">${t('gb.empty')}</p>`;
  return html`<ul class="posts">${posts.map(row)}</ul>`;
}

/**
 * Draws one message. `mv` decides whether there is a tag and a picture, and `ar` which tag it is.
 * `track` is only an id: when no such song is found, a text says so in place of the title.
 */
function row(post: Post, i: number): Markup {
  const { id, name, text, at, track, mv, a, ar, secret, edited_at } = post;
  // Only the first message carries the help attributes, so a page of twenty has one "?" of each
  // kind, not twenty.
  const help = (key: string) => i === 0 && html`data-help="help.guestbook.${key}" data-help-after`;
  return html`<li>
    <header>
      ${mv && a && html`<img src="${a}" alt="" width="24" height="24" loading="lazy" referrerpolicy="no-referrer">`}
      <b>${name}</b>
      ${mv && html`<span class="tag" ${help('member')}>${t(ar ? 'gb.artist' : 'gbadmin.member')}</span>`}
      ${secret && html`<span class="tag">${icon('lock', 'sic')}${t('gbadmin.secret')}</span>`}
      <span class="muted">${fmtClock(at)}${edited_at && html`<span title="${fmtClock(edited_at)}"> · ${t('gb.edited')}</span>`}</span>
      <button type="button" class="btn small danger" data-act="gb-del" data-id="${id}" ${help('delete')}>${t('track.delete')}</button>
    </header>
    ${track && html`<p class="song muted">${icon('music', 'sic')}${trackById(track)?.title ?? t('gb.deleted_song')}</p>`}
    <p class="said">${text}</p>
    ${replyOf(post, help('reply'))}
  </li>`;
}

/**
 * The same box writes a first reply and changes an existing one. The id on the textarea is how
 * `gb-reply` finds the text that belongs to the pressed button.
 */
function replyOf({ id, reply }: Post, help: Markup | false): Markup {
  return html`<div class="reply ${reply && 'has'}">
    ${reply && html`<span class="muted">${t('gbadmin.reply_at', { at: fmtClock(reply.at) })}</span>`}
    <textarea rows="1" data-gb-reply="${id}" placeholder="${t('gbadmin.reply_ph')}" aria-label="${t('gbadmin.reply')}">${reply?.text}</textarea>
    <button type="button" class="btn" data-act="gb-reply" data-id="${id}" ${help}>${t(reply ? 'gbadmin.reply_save' : 'gbadmin.reply')}</button>
  </div>`;
}

/**
 * On page 1 of 3 the steps lead to 0, which is disabled, and to 2. With one page or none there is
 * no pager.
 */
function pager({ page, pages }: PostPage): Markup | false {
  const step = (to: number, label: string) =>
    html`<button type="button" class="btn small" data-act="gb-page" data-i="${to}" ${(to < 1 || to > pages) && html`disabled`}>${t(label)}</button>`;
  return pages > 1 && html`${step(page - 1, 'gb.prev')}<span>${page} / ${pages}</span>${step(page + 1, 'gb.next')}`;
}

/** The newest load counts, whichever answer comes last. */
let loads = 0;

async function loadGb(page: number): Promise<void> {
  const load = ++loads;
  // 2.7 becomes 2, while NaN and 0 become 1.
  const answer = await api<PostPage>('GET', `/api/admin/gb?page=${Math.trunc(page) || 1}`);
  // If page 3 is asked for while page 2 is still on its way, the late answer for 2 is dropped here
  // and changes neither state nor screen.
  if (load !== loads) return;
  // The page named in the answer is kept, not the one asked for, so the pager and later reloads
  // follow the server.
  Object.assign(S, { gbPage: answer.page, gb: answer });
  renderCard('gb-posts');
}

// A picture that is gone leaves no gap.
onEvent('error', '.posts img', (picture) => picture.remove());

action('gb-page', ({ dataset }) => loadGb(Number(dataset['i'])));

action('gb-reply', async ({ dataset }) => {
  const id = dataset['id']!;
  const field = document.querySelector<HTMLTextAreaElement>(`[data-gb-reply="${CSS.escape(id)}"]`)!;
  const text = field.value.trim();
  // An empty text is not checked, because sending it is how a reply is removed.
  const fault = text ? faultIn(text) : undefined;
  // Thrown before any request, so what was typed stays in the field.
  if (fault) throw new Refusal(0, fault.code, fault.params);
  // Taken before the request and called only once the answer is there; a failed request skips it.
  const saved = sending(field);
  const { post } = await api<{ post: Post }>('PUT', `/api/admin/gb/${encodeURIComponent(id)}/reply`, { text });
  saved();
  toast(t(post.reply ? 'gbadmin.reply_saved' : 'gbadmin.reply_removed'));
  await loadGb(S.gbPage ?? 1);
});

action('gb-del', async ({ dataset }) => {
  if (!confirm(t('gbadmin.delete_confirm'))) return;
  await api('DELETE', `/api/admin/gb/${encodeURIComponent(dataset['id']!)}`);
  toast(t('admin.saved'));
  // Loading the same page again corrects the total and fills the gap from the messages that
  // follow.
  await loadGb(S.gbPage ?? 1);
});
