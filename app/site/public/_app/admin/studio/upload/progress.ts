// The batch in the list of songs: how far all of it is, and a row for each song that is on its way or failed. Once it is on
// the page it is painted where it stands, so nothing that the artist does meanwhile is disturbed.
import { html, type Markup } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { S } from '../../state.ts';
import { withFocusKept } from '../../typing.ts';
import { type Batch, rowPct, totalPct, type Upload, uploads } from './uploads.ts';

/**
 * The id by which `paint` finds again what `drawUploads` has put on the page.
 */
const PLACE = 'uploads';

export function drawUploads(): Markup {
  return html`<div id="${PLACE}">${content()}</div>`;
}

/** Whether the artist has yet to upload the first song. */
export function isFirst(): boolean {
  // While the state isn't loaded the comparison is with undefined, so the answer is no.
  return S.state?.tracks.length === 0 && uploads.list.length === 0 && !uploads.batch;
}

/** Brings the page up to date. Nothing happens while another tab is shown. */
export function paint(): void {
  const place = document.getElementById(PLACE);
  if (!place) return;
  const { list, batch } = uploads;
  // The rows on the page by upload key. What is left in this map after the loop below belongs to
  // uploads that are gone.
  const rows = new Map(
    [...place.querySelectorAll<HTMLElement>('[data-upkey]')].map((row) => [row.dataset['upkey'], row]),
  );
  const total = place.querySelector<HTMLElement>('.stu-total');
  // Everything is drawn anew only when an upload has no row yet, or when the total has to appear
  // or vanish. Otherwise the existing elements are changed in place.
  if (list.some(({ key }) => !rows.has(key)) || Boolean(batch) !== Boolean(total)) {
    withFocusKept(place, () => {
      place.innerHTML = content().text;
    });
    return;
  }
  for (const upload of list) {
    // The row surely exists: a key without one has led to the full redraw above.
    paintRow(rows.get(upload.key)!, upload);
    rows.delete(upload.key);
  }
  for (const row of rows.values()) row.remove();
  if (batch && total) paintTotal(total, batch);
}

function content(): Markup {
  const { list, batch } = uploads;
  // Trying again is offered only while no batch is running, and only if some upload can go on.
  const canGoOn = !batch && list.some((upload) => upload.canGoOn);
  return html`${batch && totalMarkup(batch)}${
    canGoOn && html`<p><button type="button" class="btn small" data-act="up-again">${t('gal.retry')}</button></p>`
  }<div class="stu-ups">${list.map(row)}</div>`;
}

function totalMarkup(batch: Batch): Markup {
  const pct = totalPct(batch);
  return html`<div class="stu-total">
    <b id="uploads-total">${totalText(batch)}</b>
    <span class="upbar thick busy" role="progressbar" aria-labelledby="uploads-total" aria-valuemin="0" aria-valuemax="100" aria-valuenow="${pct}"><i style="width:${pct}%"></i></span>
  </div>`;
}

function totalText(batch: Batch): string {
  const { n, done, fin } = batch;
  // Counts the song being worked on, not those finished: with 2 of 5 done it says 3. The minimum
  // keeps it at 5 when all are done.
  return fin ? t('studio.up_finish') : t('studio.up_total', { i: Math.min(n, done + 1), n, pct: totalPct(batch) });
}

function row(upload: Upload): Markup {
  return html`<div class="stu-uping ${upload.step}" data-upkey="${upload.key}">
    <span></span>
    <span class="stu-pic">${icon('music', 'sic')}</span>
    <div class="stu-upname"><b>${upload.name}</b><span class="upbar busy"><i style="width:${rowPct(upload)}%"></i></span></div>
    <span class="step">${stepText(upload)}</span>
    <button type="button" class="icon" data-act="up-x" data-key="${upload.key}" aria-label="✕ ${upload.name}">${icon('close', 'sic')}</button>
  </div>`;
}

function stepText(upload: Upload): string {
  // An error takes the place of step and percentage.
  return upload.error ?? `${t(`studio.step.${upload.step}`)} ${rowPct(upload)}%`;
}

function paintRow(element: HTMLElement, upload: Upload): void {
  const text = stepText(upload);
  const step = element.querySelector('.step')!;
  // The text holds the step and the percentage, or the error, so it serves as the test for whether
  // anything changed. Something new to show in a row must be part of this text, or it won't be
  // repainted by itself.
  if (step.textContent === text) return;
  element.className = `stu-uping ${upload.step}`;
  step.textContent = text;
  element.querySelector<HTMLElement>('.upbar i')!.style.width = `${rowPct(upload)}%`;
}

function paintTotal(element: HTMLElement, batch: Batch): void {
  const text = totalText(batch);
  const label = element.querySelector('b')!;
  // The same shortcut as for a row: an unchanged label leaves the bar alone, too.
  if (label.textContent === text) return;
  label.textContent = text;
  const pct = totalPct(batch);
  const bar = element.querySelector<HTMLElement>('.upbar')!;
  // The bar's value for screen readers has to move together with its width.
  bar.setAttribute('aria-valuenow', String(pct));
  bar.querySelector('i')!.style.width = `${pct}%`;
}
