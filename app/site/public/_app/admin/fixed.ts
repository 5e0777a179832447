// The texts that stand in the page itself, and the admin screen's own pack of texts.
import { html } from '../../../../common/html.ts';
import { SERVICE_ORIGIN } from '../../../../common/service.ts';
import type { TextParams } from '../../../../common/texts.ts';
import { packs } from '../shared/packs.ts';
import { labelOf, t } from '../shared/texts.ts';
import type { SiteError } from '../shared/tvr.ts';
import { S } from './state.ts';

/** To be raised with every change of a file that the admin screen loads later on: browsers keep them until then. */
export const GV = '42';

/** Whoever waits for a pack longer than this reads what is there. */
const PACK_MS = 5000;
const PERMISSIONS = ['account_analytics', 'account_settings'].map((key) => ({ key, type: 'read' }));

/** Cloudflare's form for a token, filled in: it may read how much is used, and the account's name. */
export const TOKEN_URL = `https://dash.cloudflare.com/profile/api-tokens?permissionGroupKeys=${encodeURIComponent(
  JSON.stringify(PERMISSIONS),
)}&accountId=${encodeURIComponent('*')}&zoneId=all&name=tvr-usage`;

/** The service's terms in the language of the screen. */
export function termsUrl(part = ''): string {
  const language = TVR.lang === 'en' ? '' : `.${TVR.lang}`;
  return `${serviceOrigin()}/legal/terms${language}.html${part}`;
}

/** The service's public address. */
export function serviceOrigin(): string {
  const base = (S.ui?.api_base ?? '').replace(/\/api\/v\d+\/?$/, '');
  return /^https?:\/\//.test(base) ? base : SERVICE_ORIGIN;
}

export function applyTexts(root: ParentNode = document): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-t]')) element.textContent = t(element.dataset['t']!);
  document.title = t('admin.title');
  (document.getElementById('su-terms') as HTMLAnchorElement).href = termsUrl();
  document.getElementById('token-guide')!.innerHTML = tokenGuide().text;
  for (const guide of root.querySelectorAll('.forgot-guide')) guide.innerHTML = forgotGuide().text;
}

/** How the usage token is made, step by step. */
function tokenGuide() {
  const [first, ...more] = [1, 2, 3, 4, 5].map((step) => t(`token.guide.${step}`));
  return html`<li>${first}<a class="btn small" href="${TOKEN_URL}" target="_blank" rel="noopener noreferrer" data-help="help.setup.token_open" data-help-after>${t('token.guide.open')} ↗</a></li>${more.map((text) => html`<li>${text}</li>`)}`;
}

export function forgotGuide() {
  return html`${[1, 2, 3, 4].map((step) => html`<li>${tp(`help.forgot.${step}`)}</li>`)}`;
}

// This screen also runs on other editions of the site's server, which say so. Some things are done otherwise there.

const edition = () => ({ ...S.status, ...S.ui }) as { server?: string; nbl?: { portal?: string } };
export const isPhp = () => edition().server === 'php';
export const isNbl = () => Boolean(edition().nbl);

/** The text of the edition, where it has one of its own. */
export function tp(key: string, params?: TextParams): string {
  const has = (own: string) => Object.hasOwn(TVR.strings['en']!, own);
  if (isNbl() && has(`nbl.${key}`)) return t(`nbl.${key}`, { portal: edition().nbl?.portal ?? '', ...params });
  return t(isPhp() && has(`php.${key}`) ? `php.${key}` : key, params);
}

const loads = new Map<string, Promise<void>>();

/** Loads the admin texts, English first, since it stands in for what another language lacks. */
export async function galLang(): Promise<void> {
  await loadPack('lang-admin', 'en');
  if (TVR.lang !== 'en' && packs['lang-admin'].includes(TVR.lang)) await loadPack('lang-admin', TVR.lang);
}

/** Loads a file of texts, which puts itself where it belongs. One that fails is asked for again the next time. */
export function loadPack(folder: 'lang-admin' | 'lang-help', code: string): Promise<void> {
  const path = `/_app/${folder}/${code}.js`;
  const load = loads.get(path) ?? request(path);
  loads.set(path, load);
  return load;
}

function request(path: string): Promise<void> {
  return new Promise((resolve) => {
    const script = document.createElement('script');
    script.onload = () => resolve();
    script.onerror = () => {
      loads.delete(path);
      resolve();
    };
    setTimeout(resolve, PACK_MS);
    script.src = `${path}?v=${GV}`;
    document.head.append(script);
  });
}

/** Errors about an extra field name the field as the artist knows it. */
export function nameFieldsInErrors(): void {
  const plain = TVR.errText;
  TVR.errText = (error?: SiteError | null) => {
    const key = error?.params?.['key'];
    if (!error?.code?.startsWith('err.ext.') || typeof key !== 'string') return plain(error);
    return plain({ code: error.code, params: { name: extName(key), ...error.params } });
  };
}

function extName(key: string): string {
  const field = S.state?.fields.doc?.fields.find((one) => one.key === key);
  return labelOf(field?.label, key);
}
