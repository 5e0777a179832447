// What the site is called, and what it says about itself.
import { html, type Markup } from '../../../../../common/html.ts';
import { icon } from '../../shared/icons.ts';
import { t } from '../../shared/texts.ts';
import { countryName } from '../lists.ts';
import { toast } from '../notices.ts';
import { card, form } from '../registry.ts';
import { loaded, type Raw, S, type SiteSettings } from '../state.ts';
import { extBox, readExt } from './extfields.ts';
import { saveSite } from './save.ts';

card('site', {
  id: 'info',
  at: 20,
  draw: ({ site }) => html`
    <h2 data-help="help.site.info">${t('admin.tab.site')}</h2>
    <form id="site-form">
      ${field('si-name', t('site.field.name'), 'name', (id) => html`<input id="${id}" maxlength="40" required value="${site.name}">`)}
      ${field('si-artist', t('site.field.artist'), 'artist', (id) => html`<input id="${id}" maxlength="40" required value="${site.artist_name}">`)}
      <p class="warn">${icon('warn', 'sic')}<span>${t('name.warn')}</span></p>
      ${field('si-desc', t('site.field.description'), 'desc', (id) => html`<textarea id="${id}" rows="2" maxlength="200">${site.description}</textarea>`, 'full')}
      ${field('si-lang', t('site.field.lang'), 'lang', (id) => html`<select id="${id}">${languages(site)}</select>`)}
      ${field(
        'si-country',
        t('site.country.label'),
        'country',
        (id) =>
          html`<select id="${id}" aria-describedby="si-country-help">${countries(site.country)}</select><p id="si-country-help" class="muted">${t('site.country.help')}</p>`,
      )}
      ${field(
        'si-footer',
        t('site.field.footer'),
        'footer',
        (id) =>
          html`<input id="${id}" maxlength="200" placeholder="© {year} ${site.name}" value="${site.footer}" aria-describedby="si-footer-help"><p id="si-footer-help" class="muted">${t('site.footer.help')}</p>`,
        'full',
      )}
      ${extBox('site', site.ext, 'se')}
      <div class="row full">
        <button class="btn primary" data-help="help.site.save" data-help-after>${t('site.save')}</button>
        <p id="si-msg" class="msg err" role="alert" data-error></p>
      </div>
    </form>`,
});

/**
 * `control` is given the id instead of repeating it, so the `for` of the label and the id of the
 * control can't drift apart.
 */
function field(id: string, label: string, help: string, control: (id: string) => Markup, width = ''): Markup {
  return html`<div class="field ${width}"><label for="${id}" data-help="help.site.${help}">${label}</label>${control(id)}</div>`;
}

function languages({ default_lang = 'en' }: SiteSettings): Markup[] {
  const codes = Object.keys(TVR.LANGS);
  // A stored language that is not in the list is added to it. Without its option the select would
  // show another language, and saving would send that one as a change. `Object.keys` returns a new
  // array, so `TVR.LANGS` itself stays as it is.
  if (!codes.includes(default_lang)) codes.push(default_lang);
  return codes.map((code) => option(code, `${TVR.LANGS[code] ?? code} (${code})`, code === default_lang));
}

function countries(current = ''): Markup[] {
  const named = countriesByName();
  // A stored country that is not in the list gets an option with its code as its name, for the
  // same reason as with the languages. The sorted list is copied for this, since it is the cached
  // one.
  const all = !current || named.some(([code]) => code === current) ? named : [...named, [current, current] as const];
  return [['', t('site.country.none')] as const, ...all].map(([code, name]) => option(code, name, code === current));
}

let named: { lang: string; list: (readonly [code: string, name: string])[] } | undefined;

/** Naming and sorting them takes longer than all the rest of the tab. */
function countriesByName() {
  // Names and sort order both depend on the language, so the cached list holds for one language
  // only and is built anew when `TVR.lang` differs.
  if (named?.lang !== TVR.lang) {
    const { compare } = new Intl.Collator(TVR.lang);
    const list = S.countries.map((code) => [code, countryName(code)] as const).sort((a, b) => compare(a[1], b[1]));
    named = { lang: TVR.lang, list };
  }
  return named.list;
}

function option(value: string, name: string, isChosen: boolean): Markup {
  return html`<option value="${value}" ${isChosen && html`selected`}>${name}</option>`;
}

const typedIn = (id: string) => (document.getElementById(id) as HTMLInputElement).value.trim();

/** Only what was changed here is sent: the rest may be newer on the site. */
form('site-form', async () => {
  const { site } = loaded();
  // The keys are the names of the stored settings, because `changedOf` looks up each old value by
  // the same key. An empty country becomes null here, while the other fields stay empty strings.
  const given: Raw = {
    name: typedIn('si-name'),
    artist_name: typedIn('si-artist'),
    description: typedIn('si-desc'),
    default_lang: typedIn('si-lang'),
    footer: typedIn('si-footer'),
    country: typedIn('si-country') || null,
  };
  const settings = changedOf(given, site);
  // The site takes a new name for the artist's as well where none is sent with it.
  if ('name' in settings) settings['artist_name'] = given['artist_name'];
  // `readExt` throws on a value that doesn't fit. As it runs before `saveSite`, one wrong extra
  // field means that none of the form is sent.
  const ext = changedOf(readExt('site', 'se'), site.ext);
  // `ext` is added only if one of the extra fields differs, and then holds just those fields.
  await saveSite({ ...settings, ...(Object.keys(ext).length > 0 && { ext }) });
  toast(t('admin.saved'));
});

/**
 * Returns the entries of `given` that differ from `stored`, with their values as given. A cleared
 * field is therefore sent as the empty string or null that the form produced.
 */
function changedOf(given: Raw, stored: object): Raw {
  // Empty string, null and undefined all compare as null, so a footer that was never set equals an
  // empty one. Comparing as JSON lets lists match by content, though their order counts: a, b is
  // not the same as b, a.
  const plain = (value: unknown) => JSON.stringify(value === '' ? null : (value ?? null));
  const before = stored as Raw;
  return Object.fromEntries(Object.entries(given).filter(([name, value]) => plain(value) !== plain(before[name])));
}
