// Moving about the site without loading a page: the music plays on, and the server is asked for nothing.
import { hasPaths, link, readHash, readPath } from './address.ts';
import { drawnAddress, render } from './render.ts';

/** Scrolling has come to its end by then. */
const SCROLLED_MS = 100;
/** Views whose old hash addresses have become paths. */
const UPGRADED = ['', 'tracks', 'albums', 'album', 'm', 'song'];

/** Goes to an address that `link` made. */
export function go(address: string): void {
  if (!hasPaths()) {
    location.hash = address.replace(/^\/?#?/, '#');
    return;
  }
  keepPlace();
  try {
    history.pushState(null, '', address);
  } catch {
    location.assign(address);
    return;
  }
  render();
}

/** Like `go`, but the address takes the place of the present one and the page stays where it is. */
export function replaceAddress(address: string): void {
  try {
    history.replaceState(history.state, '', address);
  } catch {
    location.assign(address);
    return;
  }
  render(true);
}

export function setUpNavigation(): void {
  if (hasPaths()) upgradeHash();
  document.addEventListener('click', followLink);
  for (const change of ['popstate', 'hashchange']) {
    addEventListener(change, () => {
      // A changed hash is told twice.
      if (location.href !== drawnAddress()) render(false, keptPlace());
    });
  }
  let scrolled: ReturnType<typeof setTimeout>;
  const keepSoon = () => {
    clearTimeout(scrolled);
    scrolled = setTimeout(keepPlace, SCROLLED_MS);
  };
  addEventListener('scroll', keepSoon, { passive: true });
}

/** Draws over what the server drew. Whoever has begun to read goes on at the same place. */
export function renderFirst(): void {
  // After a reload the browser gets no further down than the server's few rows reach.
  const isHeld = scrollY === 0 || scrollY + innerHeight >= document.documentElement.scrollHeight - 1;
  render(true, (isHeld && keptPlace()) || scrollY);
  keepPlace();
}

/** Notes in the present step of the history how far down the visitor is: Back leads there again. */
function keepPlace(): void {
  try {
    history.replaceState({ ...history.state, place: scrollY }, '');
  } catch {
    // Then Back leads to the beginning of the view.
  }
}

function keptPlace(): number | undefined {
  return (history.state as { place?: number } | null)?.place;
}

function upgradeHash(): void {
  if (!/^#\/./.test(location.hash)) return;
  const { view, id, top } = readHash(location.hash);
  if (!UPGRADED.includes(view)) return;
  try {
    history.replaceState(history.state, '', link(view, id, top));
  } catch {
    // The hash address works as well.
  }
}

function followLink(event: MouseEvent): void {
  if (event.defaultPrevented || event.button !== 0) return;
  if (event.metaKey || event.ctrlKey || event.shiftKey || event.altKey) return;
  const anchor = (event.target as Element).closest<HTMLAnchorElement>('a[href]');
  if (!anchor || (anchor.target && anchor.target !== '_self') || anchor.hasAttribute('download')) return;
  if (!hasPaths()) {
    // In a page written from a text, the browser takes a hash address for one of the page around it.
    const address = anchor.getAttribute('href')!;
    if (!address.startsWith('#')) return;
    event.preventDefault();
    go(address);
    return;
  }
  const url = new URL(anchor.href, location.href);
  if (url.origin !== location.origin || readPath(url.pathname, '').view === 'nf') return;
  event.preventDefault();
  if (url.href !== location.href) go(url.pathname + url.search + url.hash);
}
