// The same change to many songs, one after the other. The site takes about one a second, so a line at the foot of the
// window says how far it is.
import { html } from '../../../../../../common/html.ts';
import { t } from '../../../shared/texts.ts';
import { reload } from '../../api.ts';

/** Of all that are running. */
const songs = { done: 0, all: 0 };

/** The first failure ends it; then the screen shows how far it came. */
export async function oneByOne(ids: string[], work: (id: string) => Promise<unknown>): Promise<void> {
  let left = ids.length;
  songs.all += left;
  try {
    for (const id of ids) {
      paint();
      await work(id);
      songs.done++;
      left--;
    }
  } finally {
    songs.all -= left;
    if (songs.done === songs.all) songs.done = songs.all = 0;
    paint();
    await reload();
  }
}

/** One song is done before anybody has read the line. */
function paint(): void {
  const { done, all } = songs;
  let line = document.getElementById('stu-together');
  if (all < 2) {
    line?.remove();
    return;
  }
  if (!line) {
    line = document.createElement('div');
    line.id = 'stu-together';
    line.innerHTML = html`<span></span><progress aria-labelledby="stu-together"></progress>`.text;
    document.body.append(line);
  }
  line.querySelector('span')!.textContent = `${t('gal.working')} ${done + 1}/${all}`;
  Object.assign(line.querySelector('progress')!, { value: done, max: all });
}
