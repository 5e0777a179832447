// What the artist told the AI tool to make a song. It can be shown to others or kept.
import { html } from '../../../../../../common/html.ts';
import { t } from '../../../shared/texts.ts';
import { api } from '../../api.ts';
import { errorText, toast } from '../../notices.ts';
import { action, form } from '../../registry.ts';
import { trackById } from '../../state.ts';
import { openBox } from './box.ts';
import { closePop } from './popover.ts';
import { change } from './save.ts';

const MAX = 3000;

/**
 * One address serves for reading, saving and deleting; only the method differs.
 */
const addressOf = (id: string) => `/api/admin/tracks/${id}/prompt`;

// The box opens at once with its fields and its save button disabled, and stays so until the
// stored prompt has arrived.
action('prm', async ({ dataset }) => {
  closePop();
  const song = trackById(dataset['id']!);
  if (!song) return;
  const dialog = openBox(
    undefined,
    'stu-prmbox',
    html`<form id="prompt-form" data-id="${song.id}">
      <h2 id="box-title">${t('prm.h')} <span>· ${song.title}</span></h2>
      <fieldset disabled>
        <textarea name="text" rows="8" maxlength="${MAX}" aria-labelledby="box-title" placeholder="${t('prm.ph')}"></textarea>
        <label class="check"><input type="checkbox" name="public" checked><span data-help="help.tracks.prompt_public">${t('prm.public')}</span></label>
      </fieldset>
      <p class="msg err" role="alert" data-error></p>
      <div class="row end">
        <button type="button" class="btn plain" data-close>${t('btn.cancel')}</button>
        <button class="btn primary" disabled>${t('chm.save')}</button>
      </div>
    </form>`,
  );
  const find = <T extends Element>(selector: string) => dialog.querySelector<T>(selector)!;
  try {
    const stored = await api<{ text?: string; public?: boolean }>('GET', addressOf(song.id));
    const field = find<HTMLTextAreaElement>('textarea');
    field.value = stored.text ?? '';
    // Only a stored `false` takes the tick away. A song without a prompt has no `public` in the
    // answer, so its box starts ticked.
    find<HTMLInputElement>('[name=public]').checked = stored.public !== false;
    // The save button stands outside the fieldset and has to be enabled on its own.
    find<HTMLFieldSetElement>('fieldset').disabled = find<HTMLButtonElement>('.primary').disabled = false;
    field.focus();
  } catch (error) {
    // Nobody deletes or publishes a prompt that they haven't seen.
    find('[data-error]').textContent = errorText(error);
  }
});

form('prompt-form', async (element) => {
  const id = element.dataset['id']!;
  const given = new FormData(element);
  const text = String(given.get('text') ?? '').trim();
  // Text of nothing but spaces is trimmed to an empty one, which deletes the prompt. Both requests
  // wait their turn in `change`; if one fails, the lines below don't run and the dialog isn't
  // closed here.
  const answer = text
    ? await change('PUT', addressOf(id), { text, public: given.has('public') })
    : await change('DELETE', addressOf(id));
  const { prompt_v, prompt_public } = answer['track'] as { prompt_v: string; prompt_public: boolean };
  // The song is looked up only after the wait, so the values go to the record that the state holds
  // now. `prompt_priv` is the opposite of what the site answers.
  const song = trackById(id);
  if (song) Object.assign(song, { prompt_v, prompt_priv: !prompt_public });
  element.closest('dialog')?.close();
  toast(t('studio.saved'));
});
