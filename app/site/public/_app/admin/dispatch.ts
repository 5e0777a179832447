// The page's three listeners. Panels are drawn from markup again and again, so no control has a handler of its own: a
// click is found by its `data-act`, a form by its id, a changed control by its selector.
import { render } from './frame.ts';
import { errorText, fail, hush } from './notices.ts';
import { focusMoved } from './press.ts';
import { registered } from './registry.ts';
import { S } from './state.ts';
import { holdsText, sending } from './typing.ts';

export function listen(): void {
  document.addEventListener('click', (event) => {
    const element = (event.target as Element).closest<HTMLElement>('[data-act]');
    const handler = element && registered.actions.get(element.dataset['act']!);
    if (!handler) return;
    if (element instanceof HTMLAnchorElement) event.preventDefault();
    void whileBusy(element, () => handler(element, event)).catch(fail);
  });

  document.addEventListener('submit', (event) => {
    const form = event.target as HTMLFormElement;
    event.preventDefault();
    const handler = registered.forms.get(form.id);
    if (handler) void send(form, () => handler(form, event));
  });

  document.addEventListener('change', (event) => {
    const element = event.target as HTMLElement;
    const handlers = registered.changes.filter(({ selector }) => element.matches(selector));
    if (handlers.length === 0) return;
    void inTurn(element, async () => {
      const saved = sending(element);
      await focusMoved();
      try {
        for (const { handler } of handlers) await handler(element, event);
        if (saved()) render();
      } catch (error) {
        fail(error);
        // A switch goes back; what somebody wrote stays.
        if (!holdsText(element)) render();
      }
    });
  });

  // A file that misses its place must not take the place of the page.
  for (const type of ['dragover', 'drop'] as const) addEventListener(type, (event) => event.preventDefault());
}

async function send(form: HTMLFormElement, work: () => unknown): Promise<void> {
  const button = form.querySelector<HTMLElement>('button:not([type=button])');
  const say = (text: string) => {
    // The form may have been drawn again while it was sent.
    const place = (document.getElementById(form.id) ?? form).querySelector('[data-error]');
    if (place) place.textContent = text;
    return Boolean(place);
  };
  await whileBusy(form, async () => {
    // What was wrong with the last try.
    if (!say('')) hush();
    const saved = sending(form);
    const wasIn = S.state !== null;
    button?.setAttribute('aria-busy', 'true');
    try {
      await work();
      saved();
      render();
    } catch (error) {
      // A session that ended meanwhile is said by the login, and is no fault of what stands in the form.
      const isOver = wasIn && !S.state;
      if (!isOver && !say(errorText(error))) fail(error);
    } finally {
      button?.removeAttribute('aria-busy');
    }
  });
}

/** What controls are at, by their names: a control may be drawn again while it works. */
const working = new Map<string, Promise<void>>();

/** Runs the work unless the same control is at it already. */
async function whileBusy(element: HTMLElement, work: () => unknown): Promise<void> {
  if (!working.has(nameOf(element))) await inTurn(element, work);
}

/** Runs the work when what the same control does is done. */
async function inTurn(element: HTMLElement, work: () => unknown): Promise<void> {
  const name = nameOf(element);
  const before = working.get(name);
  const done = (async () => {
    if (before) await before.catch(() => {});
    element.setAttribute('aria-busy', 'true');
    await work();
  })();
  working.set(name, done);
  try {
    await done;
  } finally {
    if (working.get(name) === done) {
      working.delete(name);
      element.removeAttribute('aria-busy');
    }
  }
}

function nameOf({ localName, id, dataset }: HTMLElement): string {
  return id || `${localName} ${JSON.stringify(dataset)}`;
}
