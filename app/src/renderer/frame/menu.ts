// The left menu: the entries that the views themselves have named.
import { html, type Markup } from '../../../common/html.ts';
import { type IconName, icon } from '../icons.ts';
import { registered } from './registry.ts';
import { t } from './text.ts';

/** It has two groups; the second one begins with this number. */
const SECOND_GROUP = 100;

/** The menu, marked for the view on screen. */
export function libNav(view: string): Markup {
  const belongs = registered.views.get(view)?.menu;
  const on = typeof belongs === 'string' ? belongs : view;
  const entries = [...registered.views]
    .flatMap(([name, { menu }]) => (typeof menu === 'object' && menu.when?.() !== false ? [{ name, ...menu }] : []))
    .sort((a, b) => a.at - b.at);
  const groups = [entries.filter(({ at }) => at < SECOND_GROUP), entries.filter(({ at }) => at >= SECOND_GROUP)];
  return html`${groups.map((group) => html`<div>${group.map(({ name, icon }) => entry(name, icon, name === on))}</div>`)}`;
}

function entry(name: string, image: IconName, on: boolean): Markup {
  const label = t(`menu.${name}`);
  return html`<button data-open="${name}" data-id="0" title="${label}" class="${on && 'on'}" ${
    on && html`aria-current="page"`
  }>${icon(image)}<span class="cut">${label}</span></button>`;
}
