// Whether search engines may list the site, and how the artist registers it with the largest.
import { html, type Markup } from '../../../../../common/html.ts';
import { t } from '../../shared/texts.ts';
import { action, card, form } from '../registry.ts';
import { type AdminState, loaded, type SiteSettings } from '../state.ts';
import { line, outside, rich, say } from './lines.ts';
import { saveSite } from './save.ts';
import { switchFor } from './switches.ts';

const SEARCH_CONSOLE = 'https://search.google.com/search-console';
const COPIED_MS = 1500;

card('site', {
  id: 'seo',
  at: 80,
  draw: ({ site, domain }) => html`
    <h2 data-help="help.site.seo">${t('seo.card.title')}</h2>
    <div class="stack">${switchFor('seo', site)}${guide(site, seoOrigin(domain))}</div>`,
});

function guide(site: SiteSettings, origin: string): Markup {
  const { gsv, search_off } = site;
  // The guide stands open while no code is saved and starts closed once there is one, since a
  // false value adds no `open` attribute.
  return html`<details id="gsc-guide" class="guide" ${!gsv && html`open`}>
    <summary data-help="help.site.gsc">${t('seo.gsc.title')}</summary>
    <p class="muted">${t('seo.gsc.lead')}</p>
    ${search_off && html`<p class="msg err">${t('seo.gsc.off')}</p>`}
    <ol>
      <li>${rich(t('seo.gsc.s1'))}${outside(SEARCH_CONSOLE, t('seo.gsc.open'), 'help.site.gsc_open')}</li>
      <li>${rich(t('seo.gsc.s2'))}${copyRow(origin)}</li>
      <li>${rich(t('seo.gsc.s3'))}</li>
      <li>${rich(t('seo.gsc.s4', { save: t('seo.gsc.save') }))}
        <form id="gsv-form" class="beside" novalidate autocomplete="off">
          <input id="gsv-in" maxlength="300" spellcheck="false" aria-label="${t('seo.gsc.label')}" placeholder="${t('seo.gsc.ph')}" value="${gsv && tagOf(gsv)}" data-help="help.site.gsc_input">
          <button class="btn" data-help="help.site.gsc_save" data-help-after>${t('seo.gsc.save')}</button>
          ${line('gsv-msg', gsv && `✓ ${t('seo.gsc.set')}`)}
          <p class="msg err" role="alert" data-error></p>
        </form></li>
      <li>${rich(t('seo.gsc.s5'))}${copyRow(`${origin}/sitemap.xml`)}</li>
    </ol>
  </details>`;
}

/** The address that people come to. */
function seoOrigin({ public: address, origin }: AdminState['domain']): string {
  // An empty string falls through to the next choice, down to the address of this very page.
  // Slashes at the end are cut off because the guide appends `/sitemap.xml`, which would otherwise
  // begin with two.
  return (address || origin || location.origin).replace(/\/+$/, '');
}

/**
 * The settings hold the bare code, while the field shows the whole tag, in the form in which the
 * artist pasted it.
 */
function tagOf(code: string): string {
  return `<meta name="google-site-verification" content="${code}">`;
}

form('gsv-form', async () => {
  // The message of an earlier save is emptied first, so that it can't be taken for the result of
  // this one.
  say('gsv-msg', '');
  await saveSite({ gsv: (document.getElementById('gsv-in') as HTMLInputElement).value.trim() });
  // The words follow the settings held after the save, not what was typed: an emptied field leaves
  // no code and reads as cleared. If the save fails, this line isn't reached.
  say('gsv-msg', loaded().site.gsv ? `✓ ${t('seo.gsc.saved')}` : t('seo.gsc.cleared'));
});

function copyRow(value: string): Markup {
  return html`<span class="copy"><code>${value}</code><button type="button" class="btn small" data-act="seo-copy" data-v="${value}" data-help="help.site.gsc_copy" data-help-after>${t('seo.copy')}</button></span>`;
}

action('seo-copy', async (button) => {
  const value = button.dataset['v']!;
  // Writing to the clipboard can be refused, and `navigator.clipboard` is missing on a page
  // without a secure context. Both end in the catch, where a prompt offers the value for copying
  // by hand and the button keeps its label.
  try {
    await navigator.clipboard.writeText(value);
  } catch {
    prompt(t('seo.copy'), value);
    return;
  }
  button.textContent = `✓ ${t('seo.copied')}`;
  setTimeout(() => {
    button.textContent = t('seo.copy');
  }, COPIED_MS);
});
