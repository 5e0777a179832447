// The banner and the profile picture.
import { html, type Markup } from '../../../../../common/html.ts';
import { t } from '../../shared/texts.ts';
import { api } from '../api.ts';
import { render } from '../frame.ts';
import { toast } from '../notices.ts';
import { action, atStart, card } from '../registry.ts';
import { loaded, type SiteSettings } from '../state.ts';
import { pickImage } from './pictures/images.ts';
import { avgColor, makeCanvas, penOf, toWebp } from './pictures/webp.ts';
import { saveSite, takeSite } from './save.ts';

type SitePicture = 'banner' | 'profile';

/** The portrait as visitors get it. */
const SMALL = { side: 400, kb: 50 };

const addressOf = (which: SitePicture) => `/api/admin/site/${which}`;

card('site', {
  id: 'images',
  at: 10,
  draw: ({ site }) => html`
    <h2 data-help="help.site.images">${t('site.images.title')}</h2>
    <div class="imgs">
      <h3 data-help="help.site.banner">${t('site.banner.title')}</h3>
      <p class="muted">${t('site.banner.help')}</p>
      ${bannerOf(site)}
      ${buttons('banner', Boolean(site.banner))}
      <h3 data-help="help.site.profile">${t('site.profile.title')}</h3>
      ${site.profile_v ? html`<img class="pro" src="${profileUrl(site)}" width="96" height="96" alt="">` : html`<span class="pro"></span>`}
      <p class="muted">${t('site.profile.help')}</p>
      ${buttons('profile', Boolean(site.profile_v))}
    </div>`,
});

function bannerOf({ banner }: SiteSettings): Markup {
  if (!banner) return html`<p class="ban muted">${t('site.image.none')}</p>`;
  const { v, w, h } = banner;
  // The version is part of the address, so a new banner has a new address and a cached copy of the
  // old one is not shown for it. Width and height are rounded because these attributes take whole
  // numbers.
  return html`<img class="ban" src="/b?v=${v}" width="${Math.round(w)}" height="${Math.round(h)}" alt="">`;
}

function profileUrl({ profile_v = '' }: SiteSettings): string {
  return `/p?v=${encodeURIComponent(profile_v)}`;
}

/**
 * Both buttons carry the kind of picture in `data-kind`, which is how the two actions below serve
 * banner and portrait alike. Delete is offered only where a picture is stored.
 */
function buttons(which: SitePicture, isThere: boolean): Markup {
  const button = (act: string, look: string, text: string, help: string) =>
    html`<button type="button" class="btn small ${look}" data-act="${act}" data-kind="${which}" data-help="${help}" data-help-after>${text}</button>`;
  return html`<div class="row">${button('site-img', '', t('site.image.choose'), 'help.site.image_choose')}${
    isThere && button('site-img-del', 'danger', t('site.image.delete'), 'help.site.image_delete')
  }</div>`;
}

action('site-img', ({ dataset }) => {
  const which = dataset['kind'] as SitePicture;
  // `pickImage` hands over the finished picture later. The kind is read from the button beforehand
  // and kept for that moment.
  pickImage(which, (file, _large, color) => uploadSiteImage(which, file, color));
});

async function uploadSiteImage(which: SitePicture, file: Blob, color: string): Promise<void> {
  const headers = { 'x-tvr-color': color };
  // The picture itself goes first and its answer is taken into the state at once. The small form
  // follows for the portrait only, and since `sendSmall` swallows its errors, a failure there
  // can't turn a stored picture into an error.
  takeSite(await api('PUT', addressOf(which), file, { type: 'image/webp', headers }));
  if (which === 'profile') await sendSmall(file);
  toast(t('admin.saved'));
}

async function sendSmall(source: Blob | HTMLImageElement): Promise<void> {
  try {
    const picture = await createImageBitmap(source);
    // The longer side is brought down to 400 and the shape is kept: 1000 by 800 gives a scale of
    // 0.4, so 400 by 320. The cap of 1 keeps a smaller picture at its own size.
    const scale = Math.min(1, SMALL.side / Math.max(picture.width, picture.height));
    const canvas = makeCanvas(picture.width * scale, picture.height * scale);
    penOf(canvas).drawImage(picture, 0, 0, canvas.width, canvas.height);
    await api('PUT', `${addressOf('profile')}/small`, await toWebp(canvas, SMALL.kb), { type: 'image/webp' });
  } catch {
    // Visitors get the large one, which is stored already.
  }
}

action('site-img-del', async ({ dataset }) => {
  if (!confirm(t('site.image.delete_confirm'))) return;
  // The state is taken from the answer before `render`, so the card is drawn without the picture
  // and without its delete button.
  takeSite(await api('DELETE', addressOf(dataset['kind'] as SitePicture)));
  toast(t('admin.saved'));
  render();
});

// The page is painted in the colour of the profile picture. One that came by another way than this screen has none yet,
// and no small form.
atStart(async () => {
  const { site } = loaded();
  // The missing colour is the sign that this work is still to be done. Once a colour is saved,
  // later starts end here.
  if (!site.profile_v || site.profile_color) return;
  const picture = new Image();
  picture.src = profileUrl(site);
  try {
    // `decode` waits until the picture can be drawn and rejects if it can't be loaded. Drawing
    // earlier would leave the canvas empty and give a wrong colour.
    await picture.decode();
    // The colour comes from a copy of 40 by 40, so 1600 pixels stand for the whole photo. That the
    // copy may be squeezed doesn't matter for a colour.
    const small = makeCanvas(40, 40);
    penOf(small).drawImage(picture, 0, 0, 40, 40);
    const profile_color = avgColor(small);
    // The small form goes before the colour. If the colour were saved first and the page closed in
    // between, the check above would stop the next visit from making the small form.
    await sendSmall(picture);
    if (profile_color) await saveSite({ profile_color });
  } catch {
    // The next visit tries again.
  }
});
