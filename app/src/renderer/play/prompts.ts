// The prompt from which a song was made. The service shows it to members when the artist allows it.
import { html, type Markup } from '../../../common/html.ts';
import type { PromptAnswer } from '../../play/bridge.ts';
import { canSignIn, myArtists } from '../account/member.ts';
import { isCat } from '../frame/catalog.ts';
import { toast } from '../frame/dialogs.ts';
import { isView, onAttribute, onMember } from '../frame/registry.ts';
import { S, type Song, tvr } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { icon } from '../icons.ts';

/** How much of a text may be hidden before there is a button for it, in pixels. */
const SLACK = 2;

/** Answers by song, for as long as the same member is signed in. */
const PRC = new Map<number, Promise<PromptAnswer>>();

/** The place of a prompt in a view, or with `side` in the right panel. It stays hidden until there is something to show. */
export function prmSlot(x: Song, where = ''): Markup {
  return isCat(x.id) ? html`<div class="prm ${where}" data-prm="${x.id}" hidden></div>` : html``;
}

/** Fills every place on screen. */
export function prmFillAll(): void {
  const ids = [...document.querySelectorAll<HTMLElement>('[data-prm]')].map((slot) => Number(slot.dataset['prm']));
  for (const id of new Set(ids)) void fillOne(id);
}

async function fillOne(id: number): Promise<void> {
  const asked = PRC.get(id) ?? tvr.prompt(id);
  PRC.set(id, asked);
  const answer = await asked.catch(() => null);
  // Another member has come meanwhile: this answer was for the one before.
  if (PRC.get(id) !== asked) return;
  if (!answer || answer.state === 'off') PRC.delete(id);
  for (const slot of document.querySelectorAll<HTMLElement>(`[data-prm="${id}"]`)) prmPaint(slot, answer);
}

function prmPaint(slot: HTMLElement, answer: PromptAnswer | null): void {
  const { text } = prmHtml(Number(slot.dataset['prm']), answer);
  slot.hidden = !text;
  slot.classList.remove('open');
  slot.innerHTML = text;
  if (answer) slot.dataset['state'] = answer.state;
  requestAnimationFrame(() => {
    const shown = slot.querySelector('.prm-t');
    const more = slot.querySelector<HTMLElement>('[data-prmmore]');
    if (shown && more) more.hidden = shown.scrollHeight - shown.clientHeight <= SLACK;
  });
}

function prmHtml(id: number, answer: PromptAnswer | null): Markup {
  if (!answer || answer.state === 'off' || (answer.state === 'login' && !canSignIn)) return html``;
  if (answer.state === 'public') {
    return html`<h4>${icon('i-sparkle')}${t('prm.h')}<button class="link" data-prmcopy="${id}">${icon('i-copy')}${t('prm.copy')}</button></h4><p class="prm-t">${answer.text}</p><button class="link" data-prmmore="${id}" aria-expanded="false" hidden>${t('prm.more')}</button>`;
  }
  const head = html`<h4>${icon('i-sparkle')}${t('prm.h')}</h4>`;
  if (answer.state === 'login') {
    return html`${head}<p>${t('prm.login')}</p><p class="prm-d">${t('prm.login_d')}</p><button class="btn primary sm" data-act="acct-login">${t('acct.login')}</button>`;
  }
  const site = S.site.get(S.tr.get(id)?.s ?? 0);
  const mine = site?.p && myArtists().find((channel) => channel.public_id === site.p);
  return html`${head}<p class="prm-p">${icon('i-lock')}${t('prm.private')}</p>${
    mine &&
    html`<p class="prm-d">${t('prm.mine')}</p>${
      isView('studio') &&
      html`<button class="btn sm" data-open="studio" data-id="${mine.id}">${icon('i-gear')}${t('chm.btn')}</button>`
    }`
  }`;
}

/** Puts a text on the clipboard and answers whether that worked. */
async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copySelected(text);
  }
}

/** The old way, for when the system refuses the other one. */
function copySelected(text: string): boolean {
  const held = document.activeElement as HTMLElement | null;
  const field = document.createElement('textarea');
  field.className = 'unseen';
  field.value = text;
  document.body.append(field);
  field.select();
  const done = document.execCommand('copy');
  field.remove();
  held?.focus({ preventScroll: true });
  return done;
}

onAttribute('data-prmcopy', async ({ dataset }) => {
  const answer = await PRC.get(Number(dataset['prmcopy']));
  if (answer?.state !== 'public') return;
  toast(t((await copyText(answer.text)) ? 'prm.copied' : 'prm.copy_fail'));
});

onAttribute('data-prmmore', (button) => {
  const open = button.closest('.prm')?.classList.toggle('open') ?? false;
  button.textContent = t(open ? 'prm.less' : 'prm.more');
  button.setAttribute('aria-expanded', String(open));
});

onMember(() => {
  PRC.clear();
  prmFillAll();
});
