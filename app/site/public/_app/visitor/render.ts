// Draws the view of the present address into the page.
import { current } from './address.ts';
import { page, runLeaveSteps, runRenderSteps, runRowSteps, type View, views } from './page.ts';

let drawn = '';

/** The address, as the browser writes it, that the page shows now. */
export function drawnAddress(): string {
  return drawn;
}

/** With `keep` the page stays scrolled as it is. `place` is where it goes when not to the beginning of the view. */
export function render(keep = false, place = keep ? scrollY : undefined): void {
  runLeaveSteps();
  page.reach = place ?? 0;
  drawn = location.href;
  const asked = current();
  const at = views.has(asked.view) ? asked : { ...asked, view: '' };
  const view = views.get(at.view)?.(at.id, at.top);
  if (!view) return;

  const hadFocus = page.content?.contains(document.activeElement);
  if (page.content) page.content.innerHTML = view.main.text;
  document.body.dataset['tvrView'] = /^[a-z]+$/.test(at.view) ? at.view : 'home';
  document.title = at.view ? titleOf(view) : homeTitle();
  runRenderSteps(at);
  runRowSteps();
  view.drawn?.();
  // Whoever goes on by keyboard begins at the new view, not at the head of the page.
  if (hadFocus) page.content?.focus({ preventScroll: true });
  scrollTo(0, place ?? (at.view ? heroEnd() : 0));
}

function titleOf({ title, subtitle }: View): string {
  const site = page.data.site.name;
  if (!title || title === site) return site;
  return `${title}${subtitle ? ` — ${subtitle}` : ''} | ${site}`;
}

function homeTitle(): string {
  const { name, artist_name } = page.data.site;
  return artist_name && artist_name !== name ? `${name} — ${artist_name}` : name;
}

/** The menu stands there. */
function heroEnd(): number {
  const hero = document.querySelector('.tvr-hero');
  return hero ? Math.max(0, hero.getBoundingClientRect().bottom + scrollY) : 0;
}
