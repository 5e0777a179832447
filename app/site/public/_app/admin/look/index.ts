// The site's look: which skin it wears, and the artist's own skins.
import { html, type Markup } from '../../../../../common/html.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import { api, saveNext } from '../api.ts';
import { render } from '../frame.ts';
import { toast } from '../notices.ts';
import { action, card, form, tab } from '../registry.ts';
import { loadedUi, S, type Ui } from '../state.ts';

/**
 * The length agrees with `maxlength` of the field. These characters need no escaping in a path,
 * which the upload relies on when it puts the name into the address as it is.
 */
const NAME = /^[a-z0-9_-]{1,32}$/;
/**
 * Named in the label when the site states no limit of its own. Nothing here measures the file.
 */
const SKIN_KB = 100;

tab({ id: 'skins', group: 'site', at: 30, label: 'studio.sec.skin', help: 'help.tab.skins' });

card('skins', {
  id: 'skins',
  at: 10,
  // Drawn from the loaded settings each time, built-in skins first. Without a previous skin there
  // is no button to go back.
  draw() {
    const ui = loadedUi();
    const { builtin_skins, skins, prev_skin } = ui;
    return html`
    <h2 data-help="help.skins.title">${t('admin.tab.skins')}</h2>
    <div>
      <ul class="lines">${[...builtin_skins, ...skins].map((name) => row(name, ui))}</ul>
      ${
        prev_skin &&
        html`<p class="after"><button type="button" class="btn small" data-act="skin-revert" data-name="${prev_skin}" data-help="help.skins.revert" data-help-after>↩ ${t('gal.revert', { name: nameOf(prev_skin) })}</button></p>`
      }
    </div>`;
  },
});

/**
 * Built-in skins have translated names; the artist's own go by the name they were uploaded under.
 */
function nameOf(skin: string): string {
  return loadedUi().builtin_skins.includes(skin) ? t(`gal.f.${skin}`) : skin;
}

/**
 * The help goes to the first skin in a list that is not in use. With a, b and c and a in use, b
 * gets it; with a alone, a does. The skin in use has no button to choose it, so its row could not
 * carry that help.
 */
function row(name: string, { skin, builtin_skins, skins, skins_meta }: Ui): Markup {
  const isBuiltin = builtin_skins.includes(name);
  // One button of each kind has the help, if possible not beside the mark of the skin in use.
  const help = (key: string, names: string[]) =>
    name === (names.find((other) => other !== skin) ?? names[0]) && html`data-help="${key}" data-help-after`;
  const version = skins_meta[name]?.version;
  return html`<li class="${name === skin && 'on'}">
    <div><b>${nameOf(name)}</b>${isBuiltin && html` <span class="tag">${t('skin.builtin')}</span>`}${version && html` <span class="tag">v${version}</span>`}${
      name === skin && html` <span class="tag on">${t('skin.current')}</span>`
    }</div>
    <span class="tools-r">${
      name !== skin &&
      html`<button type="button" class="btn small" data-act="skin-use" data-name="${name}" ${help('help.skins.use', [...builtin_skins, ...skins])}>${t('skin.use')}</button>`
    }${
      isBuiltin
        ? html`<a class="btn small plain" href="/_skins/${name}.html" download="${name}.html" ${help('help.skins.download', builtin_skins)}>${t('skin.download')}</a>`
        : html`<button type="button" class="btn small danger" data-act="skin-del" data-name="${name}" ${help('help.skins.delete', skins)}>${t('skin.delete')}</button>`
    }</span>
  </li>`;
}

// Choosing a skin and going back to the previous one are the same request; only the message
// differs.
action('skin-use', ({ dataset }) => useSkin(dataset['name']!, 'skin.applied'));
action('skin-revert', ({ dataset }) => useSkin(dataset['name']!, 'gal.reverted'));

async function useSkin(name: string, said: string): Promise<void> {
  // The body is a function, so the etag is read when `saveNext` calls it and not when the button
  // is pressed. The answer goes to `takeUi`, and the next save takes its etag from there.
  await saveNext<Ui>('PUT', '/api/admin/skin', () => ({ name, etag: loadedUi().etag }), takeUi);
  toast(t(said, { name: nameOf(name) }));
  render();
}

/**
 * Replaces the settings as a whole, so skins, previous skin and etag always come from the same
 * answer. It draws nothing; that is up to the caller.
 */
function takeUi(ui: Ui): void {
  S.ui = ui;
}

action('skin-del', async ({ dataset }) => {
  const name = dataset['name']!;
  if (!confirm(t('skin.delete.confirm', { name }))) return;
  // The answer to a deletion is the new settings, so the list can be drawn again without another
  // request.
  takeUi(await api<Ui>('DELETE', `/api/admin/skins/${encodeURIComponent(name)}`));
  render();
});

card('skins', {
  id: 'skin-upload',
  at: 20,
  draw: () => html`
    <h2 data-help="help.skins.upload">${t('skin.upload.title')}</h2>
    <div>
      <p class="muted">${t('skin.upload.help')}</p>
      <form id="skin-form" class="pairs" novalidate>
        <div class="field"><label for="s-name" data-help="help.skins.upload_name">${t('skin.upload.name')}</label>
          <input id="s-name" maxlength="32" autocomplete="off" autocapitalize="off" spellcheck="false"></div>
        <div class="field"><label for="s-file" data-help="help.skins.upload_file">${t('skin.upload.file', { max_kb: loadedUi().limits?.['skin_kb'] ?? SKIN_KB })}</label>
          <input id="s-file" type="file" accept=".html,.htm,text/html"></div>
        <div class="row full">
          <button id="s-submit" class="btn primary" data-help="help.skins.upload_btn" data-help-after>${t('skin.upload.button')}</button>
          <p id="s-msg" class="msg err" role="alert" data-error></p>
        </div>
      </form>
    </div>`,
});

form('skin-form', async () => {
  const field = (id: string) => document.getElementById(id) as HTMLInputElement;
  const name = field('s-name').value.trim();
  // Refused before anything is sent. Capitals, spaces and dots fail, as does an empty name:
  // 'my-skin_2' passes, 'My Skin' does not.
  if (!NAME.test(name)) throw new Refusal(0, 'err.skin.name_invalid');
  const file = field('s-file').files?.[0];
  if (!file) return;
  // The file itself is the body, and its type is stated here instead of being left to what the
  // browser makes of the file.
  takeUi(await api<Ui>('PUT', `/api/admin/skins/${name}`, file, 'text/html; charset=utf-8'));
  toast(t('admin.saved'));
});
