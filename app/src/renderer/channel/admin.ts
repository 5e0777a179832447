// Opens a channel's own admin screen in a window beside the player, signed in already.
import { html, type Markup } from '../../../common/html.ts';
import { dialog, toast } from '../frame/dialogs.ts';
import { onAttribute } from '../frame/registry.ts';
import { LANG, SET, saveSet, tvr } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { myArtist } from './load.ts';

/**
 * Both values travel in the markup: the handler below reads the channel from data-chadmin and the
 * tab from data-tab-of, which the dataset calls `tabOf`.
 */
export const adminBtn = (id: number, tab: 'tracks' | 'upload', text: string, cls = ''): Markup =>
  html`<button class="btn ${cls}" data-chadmin="${id}" data-tab-of="${tab}">${text}</button>`;

onAttribute('data-chadmin', ({ dataset }) => {
  const id = Number(dataset['chadmin']);
  const open = () => void openAdmin(id, dataset['tabOf']);
  // The permission is kept for each channel by its id, so agreeing for one doesn't silence the
  // question for another. Logging out empties the list.
  if (SET.adminNoAsk?.[id]) return open();
  dialog({
    icon: 'i-site',
    h: t('ch.admin_h'),
    b: t('ch.admin_b'),
    check: t('ch.no_ask'),
    checkNote: t('ch.public_pc'),
    no: t('ch.cancel'),
    yes: t('ch.admin_open'),
    onYes(always) {
      // The spread keeps the channels agreed to earlier. The window doesn't wait for the settings
      // to be saved.
      if (always) void saveSet({ adminNoAsk: { ...SET.adminNoAsk, [id]: true } });
      open();
    },
  });
});

/**
 * A call that throws is turned into an answer with an empty error, so it ends in the general
 * failure message. Only the error "login" gets its own text. The title is sent only when the
 * channel is among the member's.
 */
async function openAdmin(id: number, tab: string | undefined): Promise<void> {
  const title = myArtist(id)?.title;
  const answer = await tvr
    .chAdminOpen(id, tab, { lang: LANG, ...(title && { title }) })
    .catch(() => ({ ok: false as const, error: '' }));
  if (!answer.ok) toast(t(answer.error === 'login' ? 'pl.pub.need_login' : 'ch.load_fail'), 4000);
}
