// What an artist site can look like, for somebody who has none yet.
import { html, type Markup } from '../../../common/html.ts';
import { render } from '../frame/nav.ts';
import { onAttribute } from '../frame/registry.ts';
import { SET, saveSet } from '../frame/state.ts';
import { named, t } from '../frame/text.ts';
import { icon } from '../icons.ts';

/**
 * Each name is used three ways: as the saved setting, as the end of the class "is-…" and as the
 * end of the text key "site.skin.…". A new skin needs all of them.
 */
const SKINS = ['basic', 'paper', 'ocean', 'neon', 'forest'];

export function sitePreview(): Markup {
  // A missing or unknown setting falls back to "basic", so the class and the pressed chip always
  // belong to a skin in the list.
  const chosen = SKINS.includes(SET.skin ?? '') ? SET.skin! : 'basic';
  const point = (key: string) => html`<h3>${t(`site.${key}_h`)}</h3><p>${named(t(`site.${key}_d`))}</p>`;
  return html`<section class="site-try"><div class="own-site is-${chosen}" aria-hidden="true"><div class="own-addr">${icon(
    'i-lock',
  )}<b class="cut">${t('site.demo_url')}</b></div><div class="own-name">${t('site.demo_name')}</div><p class="own-bio">${t(
    'site.demo_bio',
  )}</p><div class="own-menu"><span>${t('site.songs')}</span><span>${t('kind.album')}</span></div><div class="own-none">${t(
    'site.no_songs',
  )}</div><div class="own-ad">${t('site.ad_slot')}</div></div><div><h3>${t('site.skin')}</h3><div class="chips" role="group">${SKINS.map(
    (skin) =>
      html`<button class="chip${skin === chosen && ' on'}" data-skin="${skin}" aria-pressed="${String(skin === chosen)}">${t(`site.skin.${skin}`)}</button>`,
  )}</div><p>${t('site.skin_d')}</p>${point('albums')}${point('money')}</div></section>`;
}

// The view reads the skin from the settings, so it is drawn only after saving is done; drawn
// earlier, it could show the old choice.
onAttribute('data-skin', async ({ dataset }) => {
  await saveSet({ skin: dataset['skin']! });
  render();
});
