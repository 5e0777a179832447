// A title is changed where it stands: a field takes its place, and whoever leaves it has saved.
import { html, type Markup } from '../../../../../../common/html.ts';
import { t } from '../../../shared/texts.ts';
import { render } from '../../frame.ts';
import { fail, toast } from '../../notices.ts';
import { focusMoved } from '../../press.ts';
import { action, onEvent } from '../../registry.ts';
import { albumById, trackById } from '../../state.ts';
import { TITLE_MAX } from './catalog.ts';
import { patchAlbum, patchTrack } from './save.ts';

/** The song or album whose title is in the field. */
let editing = '';
/** Those whose new title is on its way. */
const saving = new Set<string>();

const fieldOf = (id: string) => document.getElementById(`title-${id}`) as HTMLInputElement | null;

export function titleOf({ id, title }: { id: string; title: string }): Markup {
  return id === editing
    ? html`<input id="title-${id}" class="stu-title-in" maxlength="${TITLE_MAX}" value="${title}" aria-label="${t('studio.rename')}" autocomplete="off" spellcheck="false">`
    : html`<button type="button" class="stu-name" data-act="title" data-id="${id}" title="${t('studio.rename')}">${title}</button>`;
}

action('title', ({ dataset }) => {
  // On a touch screen this comes before the field before is told that it was left.
  const before = fieldOf(editing);
  if (before) void finish(before);
  editing = dataset['id']!;
  render();
  fieldOf(editing)?.focus({ preventScroll: true });
  fieldOf(editing)?.select();
});

onEvent<HTMLInputElement>('keydown', '.stu-title-in', (field, event) => {
  const { key, isComposing } = event as KeyboardEvent;
  if (isComposing) return;
  if (key === 'Enter') {
    // The same press would open the field again: the title gets the focus at once when there is nothing to save.
    event.preventDefault();
    void finish(field);
  }
  if (key === 'Escape') end();
});

onEvent<HTMLInputElement>('focusout', '.stu-title-in', async (field) => {
  // A redraw takes the focus away for a moment, and another window for longer.
  await focusMoved();
  if (document.activeElement !== fieldOf(editing)) await finish(field);
});

async function finish({ id, value }: HTMLInputElement): Promise<void> {
  if (saving.has(editing) || id !== `title-${editing}`) return;
  const of = editing;
  const album = albumById(of);
  const title = value.trim();
  if (title && title !== (album ?? trackById(of))?.title) {
    saving.add(of);
    try {
      await (album ? patchAlbum : patchTrack)(of, { title });
    } catch (error) {
      // What was typed stays in the field.
      fail(error);
      return;
    } finally {
      saving.delete(of);
    }
    if (album) toast(t('studio.saved'));
  }
  if (of === editing) end();
  else render();
}

function end(): void {
  const was = editing;
  editing = '';
  render();
  // The frame keeps the keyboard in the panel when a control is gone. It belongs to the title that took the field's place.
  if (document.activeElement?.matches('body, #panel')) {
    document.querySelector<HTMLElement>(`.stu-name[data-id="${was}"]`)?.focus({ preventScroll: true });
  }
}
