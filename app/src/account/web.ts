// The service's web pages in the default browser, signed in where that is possible.
import { BASE } from '../base/http.ts';
import { handle } from '../bridge/serve.ts';
import { LANGS } from '../program/settings.ts';
import { openInBrowser } from '../window/outside.ts';
import { accApi } from './member.ts';

/** What stands before the path of a page in another language than English. */
export const webPrefix = (lang: unknown) => (lang !== 'en' && LANGS.includes(String(lang)) ? `/${lang}` : '');

/** Opens a page of the service; any other address opens nothing. */
export async function openWeb(url: unknown, lang?: unknown): Promise<boolean> {
  if (typeof url !== 'string' || !url.startsWith(`${BASE}/`)) return false;
  const path = url.slice(BASE.length);
  const prefix = webPrefix(lang);
  const to = path.startsWith(`${prefix}/`) ? path : prefix + path;
  const link = await accApi('POST', '/api/v1/pc-open', { to }).catch(() => ({ ok: false as const, error: '' }));
  const isLink = link.ok && typeof link.url === 'string' && link.url.startsWith(`${BASE}/pc-open/`);
  openInBrowser(isLink ? link.url : BASE + to);
  return true;
}

handle('account.openWeb', openWeb);
