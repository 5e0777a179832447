// The pieces that most views consist of.

import { html, type Insertable, type Markup } from '../../../../common/html.ts';
import { icon } from '../shared/icons.ts';
import { t } from '../shared/texts.ts';
import { link } from './address.ts';

export function emptyState(text: Insertable, sign = 'music'): Markup {
  return html`<p class="tvr-empty">${icon(sign, 'tvr-empty-ic')}${text}</p>`;
}

/** In place of a view that isn't there (any more), as the server draws it: what is missing, and the way home. */
export function nothingHere(text: string): Markup {
  return html`<section class="tvr-section tvr-view-404"><h1>${text}</h1><p class="tvr-empty">${wayHome()}</p></section>`;
}

export function wayHome(): Markup {
  return html`<a class="tvr-links-home" href="${link('')}">${t('links.home')}</a>`;
}

interface Section {
  title: string;
  /** Names the view that the section is or belongs to. */
  name: string;
  /** Stand beside the title. */
  controls?: Insertable;
  /** 1 where the section is the whole view. */
  level?: 1 | 2;
}

export function section({ title, name, controls, level = 1 }: Section, body: Insertable): Markup {
  const head = html`<span>${title}</span>${controls}`;
  const heading =
    level === 1 ? html`<h1 class="tvr-section-title">${head}</h1>` : html`<h2 class="tvr-section-title">${head}</h2>`;
  return html`<section class="tvr-section ${name}">${heading}${body}</section>`;
}

export function seeAll(address: string): Markup {
  return html`<a class="tvr-more-link" href="${address}">${t('home.see_all')} ›</a>`;
}
