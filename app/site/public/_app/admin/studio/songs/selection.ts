// Ticked songs, and the bar with what can be done to all of them. The ticks survive the filter, the search and other tabs.
import { html, type Markup } from '../../../../../../common/html.ts';
import { t } from '../../../shared/texts.ts';
import { openTab, render } from '../../frame.ts';
import { action, onEvent, onLoad } from '../../registry.ts';
import { loaded, moodField, trackById } from '../../state.ts';
import { albumPop } from './albums.ts';
import { type Vis, visOf } from './catalog.ts';
import { choose } from './choose.ts';
import { delTracks } from './delete.ts';
import { patchTrack } from './save.ts';
import { oneByOne } from './together.ts';

/** In the order in which they were ticked. */
const selected = new Set<string>();

export const isSelected = (id: string) => selected.has(id);

export function bulkBar(): Markup {
  const button = (op: string, label: string, look = '') =>
    html`<button type="button" class="btn small ${look}" data-act="bulk" data-op="${op}" ${op === 'all' && html`data-help="help.tracks.pub" data-help-after`}>${t(label)}</button>`;
  return html`${
    selected.size > 0 &&
    html`<div class="stu-bulk"><b role="status">${t('mymusic.selected', { n: selected.size })}</b>${button('all', 'chm.vis.all')}${button('private', 'chm.vis.private')}${button('genre', 'studio.genre')}${
      moodField() && button('mood', 'studio.mood')
    }${button('lang', 'studio.lang')}${button('album', 'studio.album')}${button('del', 'chm.del', 'danger')}${button('clear', 'mymusic.clear', 'plain')}</div>`
  }`;
}

onEvent<HTMLInputElement>('change', '.stu-trk input[type=checkbox]', ({ checked, dataset }) => {
  if (checked) selected.add(dataset['id']!);
  else selected.delete(dataset['id']!);
  document.getElementById('bulk')!.innerHTML = bulkBar().text;
});

// Songs that are gone are no longer meant.
onLoad(({ tracks }) => {
  const there = new Set(tracks.map(({ id }) => id));
  for (const id of selected) if (!there.has(id)) selected.delete(id);
});

const BULK: Record<string, (ids: string[], control: HTMLElement) => unknown> = {
  clear() {
    selected.clear();
    render();
  },
  all: (ids) => setVis(ids, 'all'),
  private: (ids) => setVis(ids, 'private'),
  genre: (ids, control) => choose(control, 'genre', ids),
  mood: (ids, control) => choose(control, 'mood', ids),
  lang: (ids, control) => choose(control, 'lang', ids),
  album: (ids, control) => albumPop(control, ids),
  del: delTracks,
};

/** The songs whose language nobody has said are ticked, so that it takes one choice and not one for each. */
action('lang-fix', () => {
  selected.clear();
  for (const { id, langs } of loaded().tracks) if (!langs) selected.add(id);
  openTab('songs');
  document.querySelector<HTMLElement>('[data-op=lang]')?.focus();
});

action('bulk', (control) => BULK[control.dataset['op']!]!([...selected], control));

action('vis', async ({ dataset }) => {
  const song = trackById(dataset['id']!);
  if (song) await setVis([song.id], visOf(song) === 'all' ? 'private' : 'all');
});

async function setVis(ids: string[], vis: Vis): Promise<void> {
  const others = ids.filter((id) => visOf(trackById(id)!) !== vis);
  await oneByOne(others, (id) => patchTrack(id, { vis }));
}
