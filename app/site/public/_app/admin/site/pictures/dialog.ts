// What the two dialogs for pictures have in common. One is open at a time.
import { html, type Insertable } from '../../../../../../common/html.ts';
import { makeDialog, openDialog } from '../../../shared/dialogs.ts';
import { t } from '../../../shared/texts.ts';
import { form } from '../../registry.ts';

interface Parts {
  name: 'crop' | 'edit';
  title: string;
  help: string;
  /** Below the title. */
  hint: string;
  body: Insertable;
  save: string;
  saveHelp: string;
}

let open: { dialog: HTMLDialogElement; save: () => Promise<unknown> } | undefined;

/** `save` makes the picture and hands it over. The picture's address is given free when the dialog closes. */
export function openPictureDialog(
  picture: HTMLImageElement,
  { name, title, help, hint, body, save: label, saveHelp }: Parts,
  save: () => Promise<unknown>,
): HTMLDialogElement {
  const dialog = makeDialog(
    'dialog imged',
    html`<form id="imged-form" class="imged-${name}">
      <h2 id="imged-title" data-help="${help}">${title}</h2>
      <p class="hint">${hint}</p>
      ${body}
      <div class="row end">
        <p id="imged-msg" class="msg err" role="alert" data-error></p>
        <button type="button" class="btn plain" data-close>${t('track.cancel')}</button>
        <button id="imged-save" class="btn primary" data-help="${saveHelp}" data-help-after>${label}</button>
      </div>
    </form>`,
  );
  dialog.id = 'img-editor';
  dialog.setAttribute('aria-labelledby', 'imged-title');
  const tool = { dialog, save };
  open = tool;
  openDialog(dialog);
  dialog.addEventListener('close', () => {
    if (open === tool) open = undefined;
    URL.revokeObjectURL(picture.src);
    dialog.remove();
  });
  return dialog;
}

form('imged-form', async () => {
  const tool = open;
  await tool?.save();
  tool?.dialog.close();
});
