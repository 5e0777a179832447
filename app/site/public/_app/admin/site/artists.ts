// Other names that songs can carry.
import { html } from '../../../../../common/html.ts';
import { Refusal } from '../../shared/request.ts';
import { t } from '../../shared/texts.ts';
import { render } from '../frame.ts';
import { toast } from '../notices.ts';
import { action, card, form } from '../registry.ts';
import { loaded } from '../state.ts';
import { saveList } from './save.ts';

/**
 * Lists the other artist names in a card, with a button to delete each and a form to add one. Both
 * handlers give saveList a function that makes the new list from the names it is handed, not a
 * finished list. The limit is the config's, or 20 where it has none.
 */
const MAX = 20;

card('site', {
  id: 'artists',
  at: 110,
  draw({ site, config }) {
    const max = config.max_artists ?? MAX;
    // Field and button are shut at 20 of 20, and also when the list is longer than a limit that is
    // now lower.
    const isFull = site.artists.length >= max && html`disabled`;
    return html`
    <h2 data-help="help.site.artists">${t('artist.title')} <span>(${site.artists.length}/${max})</span></h2>
    <div class="stack">
      <p class="muted">${t('artist.help', { name: site.name })}</p>
      ${
        site.artists.length > 0 &&
        html`<ul class="lines names">${site.artists.map(
          (name, i) =>
            html`<li><b>${name}</b><button type="button" class="btn small danger" data-act="artist-del" data-name="${name}" aria-label="${`${t('track.delete')}: ${name}`}" ${
              i === 0 && html`data-help="help.site.artist_del" data-help-after`
            }>${t('track.delete')}</button></li>`,
        )}</ul>`
      }
      <form id="artist-form" class="beside">
        <input id="ar-name" maxlength="60" placeholder="${t('artist.placeholder')}" aria-label="${t('artist.placeholder')}" ${isFull}>
        <button class="btn" data-help="help.site.artist_add" data-help-after ${isFull}>${t('artist.add')}</button>
        <p id="ar-msg" class="msg err" role="alert" data-error></p>
      </form>
    </div>`;
  },
});

form('artist-form', async () => {
  const name = (document.getElementById('ar-name') as HTMLInputElement).value.trim();
  if (!name) return;
  const { site } = loaded();
  // The comparison is exact, so names that differ only in capitals count as two. The site's own
  // name is refused as well.
  if (name === site.name || site.artists.includes(name)) throw new Refusal(0, 'artist.duplicate');
  // Taking the name out before adding it at the end keeps it single, even if the list handed in
  // here already has it.
  await saveList('artists', (names) => [...names.filter((one) => one !== name), name]);
  toast(t('admin.saved'));
});

action('artist-del', async ({ dataset }) => {
  const name = dataset['name']!;
  if (!confirm(t('artist.delete.confirm', { name }))) return;
  await saveList('artists', (names) => names.filter((one) => one !== name));
  toast(t('admin.saved'));
  render();
});
