// Pieces of markup that many views share: sections and shelves, menu pages with their tabs and one-time cards, chip
// rows; and the tint that a view gives to its sheet.
import { html, type Insertable, type Markup } from '../../../common/html.ts';
import { type IconName, icon } from '../icons.ts';
import { current, go, render } from './nav.ts';
import { onAttribute } from './registry.ts';
import { SET, saveSet } from './state.ts';
import { $, named, t } from './text.ts';

/** A titled part of a view; nothing when there is nothing in it. `more` stands beside the title. */
export function section(title: string, inner: Markup | string, more?: Insertable): Markup {
  if (!String(inner)) return html``;
  return html`<section><div class="sec"><h2>${title}</h2>${more}</div>${inner}</section>`;
}

/** One line of cards; those that don't fit are hidden. */
export function shelf(items: readonly Insertable[]): Markup {
  return items.length ? html`<div class="shelf">${items}</div>` : html``;
}

/** A page of the menu: title, one-time card, content. */
export function page(k: string, title: string, sub: string, body: Insertable): Markup {
  return html`<div class="wrap menu-page"><header class="menu-head"><div class="kind">${t('menu.kind')}</div><h1>${title}</h1>${
    sub && html`<p class="muted">${sub}</p>`
  }</header>${intro(k)}${body}</div>`;
}

/** A card that introduces a page until its button is pressed. */
export function intro(k: string): Markup {
  if (SET.seen?.[k]) return html``;
  return html`<div class="card-in"><div><b>${t(`${k}.intro.h`)}</b><p>${named(t(`${k}.intro.b`))}</p></div><button class="btn sm" data-seen="${k}">${t('intro.ok')}</button></div>`;
}

/** The tabs of a page. A press puts the tab into the view's record; back then leaves the page. */
export function tabs(k: string, chosen: string, list: readonly string[]): Markup {
  return html`<div class="chips tabs" role="group">${list.map(
    (x) =>
      html`<button class="chip${x === chosen ? ' on' : ''}" data-tab="${x}" data-k="${k}" aria-pressed="${String(x === chosen)}">${t(`${k}.tab.${x}`)}</button>`,
  )}</div>`;
}

/** A help text: a lead and numbered sections. */
export function guide(k: string): Markup {
  const count = Number(t(`${k}.guide.n`)) || 0;
  const sections = Array.from({ length: count }, (_, i) => `${k}.guide.${i + 1}`);
  return html`<div class="guide"><p class="lead">${t(`${k}.guide.lead`)}</p>${sections.map(
    (s) => html`<h3>${t(`${s}.h`)}</h3><p>${t(`${s}.b`)}</p>`,
  )}</div>`;
}

/** A settings row with a switch. */
export function toggle(label: string, description: string, key: string, on: boolean): Markup {
  return html`<label class="set"><span><b>${label}</b>${description && html`<p>${description}</p>`}</span><input type="checkbox" role="switch" class="sw" data-set="${key}" ${on && html`checked`}></label>`;
}

/** A row of chips on one line, with arrows where there is more. */
export function chipRow(inner: Insertable, cls = ''): Markup {
  const arrow = (by: number, label: string, name: IconName) =>
    html`<button class="ibtn" data-cr="${by}" aria-label="${label}" tabindex="-1">${icon(name)}</button>`;
  return html`<div class="crow ${cls}">${arrow(-1, '‹', 'i-back')}<div class="genre-chips">${inner}</div>${arrow(1, '›', 'i-fwd')}</div>`;
}

/** The colour as CSS writes it, or nothing for anything but six hexadecimal digits. */
function tint(hex: string | null | undefined): string | undefined {
  return hex && /^[0-9a-f]{6}$/i.test(hex) ? `#${hex}` : undefined;
}

/** Prints the sheet in that hue. A view calls it while it is drawn; the next drawing starts without. */
export function setTint(hex: string | null | undefined): void {
  const colour = tint(hex);
  if (colour) $('center').style.setProperty('--tint', colour);
}

onAttribute('data-tab', (button) => go({ ...current(), tab: button.dataset['tab']! }, true));

onAttribute('data-seen', async (button) => {
  await saveSet({ seen: { [button.dataset['seen']!]: true } });
  render();
});
