// The extra fields that the service defines for songs and for the site: drawn from their definitions, and read again.
//
//   ${extBox('track', song.ext, 'te')}          in a form
//   const ext = readExt('track', 'te');         when it is sent; throws what is wrong with a value
//
// A cleared field reads as null, which has the site forget its value. Without fields there is no box, and nothing to send.
import { html, type Markup } from '../../../../../common/html.ts';
import type { Field } from '../../../../src/admin/field-types.ts';
import { Refusal } from '../../shared/request.ts';
import { labelOf, t } from '../../shared/texts.ts';
import { onEvent } from '../registry.ts';
import { extFields, type Raw } from '../state.ts';

const TEXT_MAX = 200;
const CHOICES_MAX = 5;

/**
 * Drawing and reading share this one rule for ids. `extInput` puts the id on the page and
 * `readExt` looks it up, so a change in its form has to serve both. The prefix keeps two forms
 * with the same field key apart: `te` and key `mood` give `te-x-mood`.
 */
const idOf = (prefix: string, { key }: Field) => `${prefix}-x-${key}`;

/** `skip` leaves one field out. */
export function extBox(scope: Field['scope'], values: Raw = {}, prefix = '', skip = ''): Markup | undefined {
  const fields = extFields(scope).filter(({ key }) => key !== skip);
  if (fields.length === 0) return undefined;
  // Fields that are not `known` get a line with their name but no input, so `readExt` sends no
  // value for them either.
  const unknown = fields.filter(({ known }) => !known);
  const help = scope === 'site' ? 'help.site.ext' : 'help.tracks.ext';
  return html`<fieldset id="${prefix}-ext" class="ext">
    <legend data-help="${help}">${t('ext.title')}</legend>
    <p class="muted">${t('ext.help')}</p>
    <div class="xfields">${fields.filter(({ known }) => known).map((field) => extInput(field, values[field.key], prefix))}</div>
    ${unknown.map(({ key, label }) => html`<p class="muted">ⓘ ${t('ext.unsupported', { name: labelOf(label, key) })}</p>`)}
  </fieldset>`;
}

/**
 * Draws one known field with its name, its control and an optional note. The id given to the
 * control here is the one by which `readExt` finds it again.
 */
function extInput(field: Field, value: unknown, prefix: string): Markup {
  const { key, type } = field;
  const id = idOf(prefix, field);
  const help = labelOf(field.help as Record<string, string>, '');
  const note = help && html`<p class="muted">${help}</p>`;
  const name = labelOf(field.label, key);
  if (type === 'multiselect') {
    const most = field.max_select ?? CHOICES_MAX;
    // A `label` can point to just one control, so the name of a group is a `span` that
    // `aria-labelledby` refers to. The field's id sits on that `span` and the boxes are in `-o`,
    // which is where `read` looks for them. `data-max` hands the limit to the change handler
    // below.
    return html`<div class="field xfield xf-multiselect">
      <span id="${id}">${name} (${t('ext.max_select', { n: most })})</span>
      <div id="${id}-o" class="xopts" role="group" aria-labelledby="${id}" data-max="${most}">${boxes(field, value, id, most)}</div>${note}
    </div>`;
  }
  return html`<div class="field xfield xf-${type}"><label for="${id}">${name}</label>${control(field, value, id)}${note}</div>`;
}

function control(field: Field, value: unknown, id: string): Markup {
  // The choice is compared with `===`, so `chosen` must be a string like the option values. A
  // value that matches none of them leaves the empty first option showing.
  const options = (list: [value: string, name: string][], chosen: unknown) =>
    html`<select id="${id}"><option value="">${t('ext.none')}</option>${list.map(
      ([one, name]) => html`<option value="${one}" ${one === chosen && html`selected`}>${name}</option>`,
    )}</select>`;
  if (field.type === 'number') {
    const { min, max, integer } = field;
    const hasBounds = min !== undefined || max !== undefined;
    const bounds = html`${min !== undefined && html`min="${min}"`} ${max !== undefined && html`max="${max}"`}`;
    // A stored value that is not a number is shown as empty. The placeholder names the range: min
    // 1 and max 10 give `1 – 10`, and a lone max of 10 leaves the left side blank.
    return html`<input type="number" id="${id}" step="${integer ? 1 : 'any'}" ${bounds} value="${
      typeof value === 'number' ? value : ''
    }" placeholder="${hasBounds && `${min ?? ''} – ${max ?? ''}`}">`;
  }
  if (field.type === 'bool') {
    const names: [string, string][] = [
      ['1', t('ext.yes')],
      ['0', t('ext.no')],
    ];
    // True becomes `1` and false becomes `0`, the keys used above. Anything but a boolean counts
    // as not set, so an unset field is not mistaken for a no.
    return options(names, typeof value === 'boolean' ? String(Number(value)) : '');
  }
  if (field.type === 'select') {
    return options(
      (field.options ?? []).map(({ key, label }) => [key, labelOf(label, key)]),
      value,
    );
  }
  return html`<input id="${id}" maxlength="${field.max_length ?? TEXT_MAX}" value="${typeof value === 'string' ? value : ''}">`;
}

function boxes({ options = [] }: Field, value: unknown, id: string, most: number): Markup[] {
  const chosen = Array.isArray(value) ? value : [];
  return options.map(({ key, label }) => {
    const isOn = chosen.includes(key);
    // Only unticked boxes are shut. With a limit of 5 and 5 chosen the others are disabled, while
    // the chosen ones stay usable so that one can be swapped for another. The change handler below
    // applies the same rule after each tick.
    const isShut = !isOn && chosen.length >= most;
    return html`<label class="check"><input type="checkbox" name="${id}" value="${key}" ${isOn && html`checked`} ${isShut && html`disabled`}><span>${labelOf(label, key)}</span></label>`;
  });
}

/** No more boxes can be ticked than the field takes. */
onEvent<HTMLElement>('change', '[data-max]', (group) => {
  const all = [...group.querySelectorAll<HTMLInputElement>('input')];
  const isFull = all.filter(({ checked }) => checked).length >= Number(group.dataset['max']);
  for (const box of all) box.disabled = isFull && !box.checked;
});

export function readExt(scope: Field['scope'], prefix: string): Raw {
  const values: Raw = {};
  for (const field of extFields(scope)) {
    // A field that `skip` left out of the box has no element here, so its key is missing from the
    // result. That differs from null, which stands for a field that was drawn and is empty.
    const element = document.getElementById(idOf(prefix, field));
    if (element && field.known) values[field.key] = read(field, element);
  }
  return values;
}

function read(field: Field, element: HTMLElement): unknown {
  if (field.type === 'multiselect') {
    // For this type `element` is the `span` with the name, not an input. This branch must
    // therefore return before the cast below, which counts on `value` and `validity`.
    const ticked = document.getElementById(`${element.id}-o`)!.querySelectorAll<HTMLInputElement>(':checked');
    return ticked.length > 0 ? [...ticked].map(({ value }) => value) : null;
  }
  const { value, validity } = element as HTMLInputElement;
  // Runs of whitespace become one space before anything is checked, so a text of blanks counts as
  // empty and the length limit applies to the shortened text.
  const text = value.replace(/\s+/g, ' ').trim();
  const name = labelOf(field.label, field.key);
  // What is no number reads as empty.
  if (validity.badInput) refuse('err.ext.value', { name });
  if (text === '') return null;
  // The empty choice has returned null already, so what is left is `1` for yes or `0` for no.
  if (field.type === 'bool') return text === '1';
  if (field.type === 'number') {
    // A missing bound becomes an infinite one, so the same comparison works with two bounds, one
    // or none.
    const { min = -Infinity, max = Infinity, integer } = field;
    const number = Number(text);
    // Both bounds are inclusive. For a whole number from 1 to 10, 10 passes, 2.5 fails for its
    // fraction and 11 for its size. Infinite bounds would let Infinity through, so finiteness is
    // tested on its own.
    const fits = Number.isFinite(number) && number >= min && number <= max && (!integer || Number.isInteger(number));
    return fits ? number : refuse('err.ext.value', { name });
  }
  const most = field.max_length ?? TEXT_MAX;
  // Spreading the text counts code points, so an emoji made of one code point counts as 1 where
  // `length` would say 2. The key of a `select` comes through here as well and is exempt from the
  // text limit.
  return field.type === 'text' && [...text].length > most ? refuse('err.ext.too_long', { name, max: most }) : text;
}

/**
 * The return type `never` lets callers use this in place of a value, as in the ternaries of
 * `read`, and tells the compiler that nothing runs after it.
 */
function refuse(code: string, params: { name: string; max?: number }): never {
  throw new Refusal(0, code, params);
}
