// Where the songs tab takes files: a zone at its top to drop them on or to choose them, and the whole window for those that
// are dropped beside it.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { action, onLoad } from '../../registry.ts';
import { S } from '../../state.ts';
import { takeFiles } from './dialog.ts';
import { loadCodes } from './names.ts';
import { isFirst } from './progress.ts';
import { tip } from './tip.ts';

const ACCEPTED = '.wav,.wave,.mp3,.jpg,.jpeg,.png,.webp,.srt,.lrc,audio/wav,audio/mpeg';

export function dropZone(): Markup {
  const first = isFirst();
  return html`<div class="stu-zone"><div class="stu-drop ${first && 'first'}">
    ${icon('plus', 'sic')}
    <div>
      <button type="button" data-act="pick"><b>${t('studio.drop')}</b></button>
      <p class="muted">${t('studio.drop_d')}</p>
    </div>
    ${!first && html`<button type="button" class="btn small" data-act="tip">${icon('tip', 'sic')}${t('studio.tip')}</button>`}
  </div>
  <p class="stu-note">${t('studio.web_master')}</p>
  ${first && html`<section class="stu-tip" aria-labelledby="tip-title">${tip()}</section>`}</div>`;
}

// The open tip says what its examples mean, and needs the table for it.
onLoad(loadCodes);

action('pick', () => {
  const input = document.createElement('input');
  input.type = 'file';
  input.multiple = true;
  input.accept = ACCEPTED;
  input.addEventListener('change', () => takeFiles([...(input.files ?? [])]));
  input.click();
});

// Files over the window

let mark: HTMLElement | undefined;

document.addEventListener('dragover', (event) => setMark(isOurs(event)));
document.addEventListener('dragleave', ({ relatedTarget }) => {
  if (!relatedTarget) setMark(false);
});
document.addEventListener('drop', (event) => {
  setMark(false);
  const files = [...(event.dataTransfer?.files ?? [])];
  if (isOurs(event) && files.length > 0) void takeFiles(files);
});

/** Elements with `data-drop` take files themselves. */
function isOurs({ target, dataTransfer }: DragEvent): boolean {
  const isTaken = target instanceof Element && target.closest('[data-drop]');
  return S.state !== null && S.tab === 'songs' && !isTaken && Boolean(dataTransfer?.types.includes('Files'));
}

function setMark(on: boolean): void {
  if (on === Boolean(mark)) return;
  mark?.remove();
  mark = undefined;
  // An open dialog lies above it.
  if (!on || document.querySelector('dialog:modal')) return;
  mark = document.createElement('div');
  mark.id = 'stu-dropall';
  mark.innerHTML = html`<b>${t('studio.drop')}</b>`.text;
  document.body.append(mark);
}
