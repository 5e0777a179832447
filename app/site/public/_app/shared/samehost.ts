// Several sites of a deployment share its address. A cookie says there which of them is meant, and the next tab changes
// it. So a page names its own site in the path of its requests, and takes the cookie back when somebody returns to it.

const SITE = /^\/s\/([a-z0-9-]+)$/;

let prefix = '';

/** `address` is the site's own; where the page is shown under another host, it is alone there. */
export function stayWith(address = ''): void {
  const path = address.startsWith(location.origin) ? address.slice(location.origin.length) : '';
  const [, name] = SITE.exec(path) ?? [];
  if (!name || prefix === path) return;
  if (!prefix) addEventListener('focus', takeCookie);
  prefix = path;
}

/** The path under which this page's site answers, whatever the cookie says. */
export function ownPath(path: string): string {
  return path.startsWith('/') ? prefix + path : path;
}

/** While somebody looks at the page, the cookie is its own, and the short address finds the pictures that are here already. */
export function picturePath(path: string): string {
  return prefix && document.hidden ? ownPath(path) : path;
}

function takeCookie(): void {
  const secure = location.protocol === 'https:' ? '; Secure' : '';
  // biome-ignore lint/suspicious/noDocumentCookie: the other way is asynchronous, and the visitor may be on the way already
  document.cookie = `tvr_site=${prefix.slice('/s/'.length)}; Path=/; Max-Age=31536000; SameSite=Lax${secure}`;
}
