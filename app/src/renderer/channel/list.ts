// The member's artist channels: what is new for them, each of them with its ways on, and the way to another one.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import type { ArtistChannel } from '../../account/bridge.ts';
import { chAbout, loginCard } from '../account/about.ts';
import { myArtists } from '../account/member.ts';
import { img } from '../frame/catalog.ts';
import { current, render } from '../frame/nav.ts';
import { afterRender, view } from '../frame/registry.ts';
import { S } from '../frame/state.ts';
import { t } from '../frame/text.ts';
import { icon } from '../icons.ts';
import { siteOfChannel } from '../side/panel.ts';
import { bare, sheet } from '../sitemake/parts.ts';
import { suCard, suLoad } from '../siteupdate/index.ts';
import { SU } from '../siteupdate/state.ts';
import { picture } from '../views/cards.ts';
import { adminBtn } from './admin.ts';
import { sitePreview } from './preview.ts';

/**
 * The id 0 stands for no existing channel: every button made here leads to a new one.
 */
const make = (text: string, cls = '') =>
  html`<button class="btn ${cls}" data-open="sitemake" data-id="0">${text}</button>`;

/**
 * Three pages in one. A guest reads what an artist channel is and gets the login card; a member
 * without channels gets the same text with the site preview; a member with channels gets one row
 * for each. The way to make a site is on all three.
 */
function vChannels(): Markup {
  const channels = myArtists();
  const page = (body: Insertable) => sheet(t('menu.studio'), '', body);
  if (!S.me) return page(html`${chAbout('cha')}${loginCard('cha')}<div class="acts">${make(t('site.make'))}</div>`);
  if (!channels.length)
    return page(
      html`<div class="su-cards">${suCard()}</div>${chAbout('cha', html`<div class="acts">${make(t('site.make'), 'primary go-make')}<p>${t('site.make_d')}</p></div>`)}${sitePreview()}`,
    );
  return page(
    html`<div class="su-cards">${suCard()}</div><div class="group">${channels.map(row)}</div><div class="acts">${make(t('cha.new'))}</div>`,
  );
}

/**
 * The picture comes from the catalog's site for this channel. A channel that the catalog doesn't
 * know, or one without a picture, gets the plain icon.
 */
function row(channel: ArtistChannel): Markup {
  const { id, title, artist, url } = channel;
  const face = img(siteOfChannel(channel)?.i);
  return html`<div class="set chan-row"><span class="pic round">${picture(face) || icon('i-site')}</span><span class="cut"><b class="cut">${title || artist}</b><p class="cut">${bare(url)}</p></span><div class="btn-row"><button class="btn sm" data-open="chan" data-id="${id}">${t('ch.view')}</button>${adminBtn(id, 'tracks', t('studio.manage'), 'sm')}</div></div>`;
}

// `personal` makes setMe draw this view again when somebody signs in or out while it is on screen.
view('studio', vChannels, { menu: { icon: 'i-site', at: 120 }, personal: true });

// Loads the data for the card at the top after the page is drawn, so the channels don't wait for
// it. It asks once: nothing happens for guests, when the data is there, or after an earlier try.
afterRender(async ({ record }) => {
  if (record.name !== 'studio' || !S.me || SU.st || SU.tried) return;
  // Set before the wait, because any render in the meantime runs this step again and would ask a
  // second time.
  SU.tried = true;
  // The listener may have moved on during the wait, and then the view they are in is left alone.
  if ((await suLoad()) && current().name === 'studio') render();
});
