// Deleting songs, and the menu of a song that offers it.
import { html } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { action } from '../../registry.ts';
import { trackById } from '../../state.ts';
import { closePop, openPop } from './popover.ts';
import { isPlaying, stopPlay } from './preview.ts';
import { change } from './save.ts';
import { oneByOne } from './together.ts';

action('more', (control) => {
  const { id } = control.dataset;
  openPop(
    control,
    html`<button type="button" class="item" data-act="prm" data-id="${id}">${icon('prompt', 'sic')}<span>${t('prm.h')}</span></button>
      <button type="button" class="item danger" data-act="t-del" data-id="${id}">${icon('trash', 'sic')}<span>${t('chm.del')}</span></button>`,
  );
});

action('t-del', async ({ dataset }) => {
  // A menu has nothing to save. It goes first, so that it isn't open behind the question.
  closePop();
  await delTracks([dataset['id']!]);
});

/**
 * Used for one song from its menu and for a list of them. One is named by its title in the
 * question, several by their number.
 */
export async function delTracks(ids: string[]): Promise<void> {
  const what =
    ids.length === 1 ? t('studio.alb_del_h', { t: trackById(ids[0]!)?.title }) : t('studio.del_n', { n: ids.length });
  if (!confirm(`${what}\n${t('studio.del_b')}`)) return;
  // Only after the artist has agreed, so that a cancelled deletion doesn't interrupt the song. It
  // comes before the requests, while the file is still there to play.
  if (ids.some(isPlaying)) stopPlay();
  await oneByOne(ids, (id) => change('DELETE', `/api/admin/tracks/${id}`));
}
