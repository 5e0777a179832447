// What the artist is typing outlives every redraw: the panel is drawn anew whenever something was saved or read, and a
// session may end while a form is half filled in. It lasts for the life of the page.

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;
type Place = { selector: string; index: number };
type Draft = { place: Place; value: string; checked: boolean };

const FIELDS = 'input:not([type=file]), textarea, select';

/** Fields whose content nobody has saved yet. */
const typed = new WeakSet<Element>();
/** What was typed in panels that aren't on the page now, by tab. */
const left = new Map<string, Draft[]>();

document.addEventListener(
  'input',
  ({ target }) => {
    const field = target as Field;
    // A switch that stands alone saves at once. What is in a form waits for its button.
    if (field.form || holdsText(field)) typed.add(field);
  },
  true,
);

/** Remembers what is being typed in the panel, for the next time that the same tab is drawn. */
export function keepTyped(panel: HTMLElement, tab: string): void {
  const drafts = [...panel.querySelectorAll<Field>(FIELDS)].filter((field) => typed.has(field)).map(draftOf(panel));
  if (drafts.length > 0) left.set(tab, drafts);
}

export function putBackTyped(panel: HTMLElement, tab: string): void {
  for (const { place, value, checked } of left.get(tab) ?? []) {
    const field = find(panel, place) as Field | undefined;
    if (!field) continue;
    if (isTicked(field)) field.checked = checked;
    else field.value = value;
    typed.add(field);
  }
  left.delete(tab);
}

export function forgetTyped(): void {
  left.clear();
}

/**
 * Notes what a form or a single field sends. Call the result once that is saved: it may show the state again. Says whether
 * it was drawn anew in between, which was before the state had it.
 */
export function sending(sender: HTMLElement): () => boolean {
  const root = sender instanceof HTMLFormElement ? sender : document.body;
  const fields = sender === root ? [...sender.querySelectorAll<Field>(FIELDS)] : [sender as Field];
  const sent = fields.map((field) => ({ field, ...draftOf(root)(field) }));
  return () => {
    const rootNow = document.getElementById(root.id) ?? root;
    let isNew = false;
    for (const { field, place, value, checked } of sent) {
      const now = find(rootNow, place) as Field | undefined;
      isNew ||= now !== field;
      // What was typed since then is not saved.
      if (now && (isTicked(now) ? now.checked === checked : now.value === value)) typed.delete(now);
    }
    return isNew;
  };
}

/** Redraws the element. Whoever is in it with the keyboard stays at the same place. */
export function withFocusKept(element: HTMLElement, redraw: () => void): void {
  const focused = document.activeElement;
  if (!focused || focused === element || !element.contains(focused)) {
    redraw();
    return;
  }
  const place = placeOf(element, focused);
  const selection = isText(focused) ? ([focused.selectionStart, focused.selectionEnd] as const) : undefined;
  redraw();
  const again = find(element, place) ?? element;
  (again as HTMLElement).focus({ preventScroll: true });
  if (selection && isText(again)) again.setSelectionRange(...selection);
}

function draftOf(root: HTMLElement): (field: Field) => Draft {
  return (field) => ({
    place: placeOf(root, field),
    value: field.value,
    checked: isTicked(field) && field.checked,
  });
}

/** Where to find the element again when everything around it is new. */
function placeOf(root: HTMLElement, element: Element): Place {
  if (element.id) return { selector: `#${CSS.escape(element.id)}`, index: 0 };
  const names = element.getAttributeNames().filter((name) => /^(name|href|data-.*)$/.test(name));
  if (isTicked(element)) names.push('value');
  const parts = names.map((name) => `[${name}="${CSS.escape(element.getAttribute(name) ?? '')}"]`);
  const selector = element.localName + parts.join('');
  return { selector, index: [...root.querySelectorAll(selector)].indexOf(element) };
}

function find(root: HTMLElement, { selector, index }: Place): Element | undefined {
  return root.querySelectorAll(selector)[index];
}

/** Whether the artist writes in it, and doesn't choose. */
export function holdsText(element: Element): boolean {
  return element.matches('input, textarea') && !isTicked(element);
}

function isTicked(element: Element): element is HTMLInputElement {
  return element instanceof HTMLInputElement && (element.type === 'checkbox' || element.type === 'radio');
}

/** Browsers know a selection in these only. */
function isText(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  return (
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && /^(text|search|url|tel|password)$/.test(element.type))
  );
}
