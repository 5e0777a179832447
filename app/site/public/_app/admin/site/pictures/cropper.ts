// The profile picture: a photo that is moved, zoomed and turned under a fixed circle. The stage and the stored picture are
// painted by the same function, so the artist gets what the circle showed.
import { html } from '../../../../../../common/html.ts';
import { icon } from '../../../shared/icons.ts';
import { t } from '../../../shared/texts.ts';
import { openPictureDialog } from './dialog.ts';
import { CR_MAX, type Crop, crDims, crZoom, IMG, keepCovered } from './geometry.ts';
import type { OnDone } from './images.ts';
import { avgColor, makeCanvas, penOf, toWebp } from './webp.ts';

const STAGE = { min: 200, max: 320 };
/** Around the circle. */
const MARGIN = 20;
const SLIDER_MAX = 1000;
/** Fingers that are nearer to each other than this don't zoom. */
const LEAST_PINCH = 4;
const BUTTON_ZOOM = 1.15;
const KEY_ZOOM = 1.1;
/**
 * Directions in which the photo moves, not the circle: x grows to the right and y downwards, as on
 * the screen.
 */
const KEY_MOVES: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

type Point = { x: number; y: number };

/**
 * All controls change the one `crop` object and then ask for a drawing. `crop` is the only record
 * of position, zoom and turn, and saving reads it as well, so nothing has to be read back from the
 * page.
 */
export function openCropper(picture: HTMLImageElement, onDone: OnDone): void {
  const dialog = openPictureDialog(
    picture,
    {
      name: 'crop',
      title: t('crop.title'),
      help: 'help.img.crop',
      hint: t('crop.help'),
      body: markup(),
      save: t('crop.apply'),
      saveHelp: 'help.img.crop_apply',
    },
    async () => {
      // `crop` is declared further down. That works because this runs only when the artist saves,
      // long after the declaration.
      const output = cropOutput(picture, crop);
      await onDone(await toWebp(output, IMG.profile.kb), null, avgColor(output));
    },
  );
  const find = <T extends Element>(selector: string) => dialog.querySelector<T>(selector)!;
  const stage = find<HTMLElement>('#crop-stage');
  const slider = find<HTMLInputElement>('#crop-zoom');
  // The side is held between 200 and 320. A stage that has no width yet reports 0 and is taken as
  // 320. With the margin on both sides, a side of 320 leaves a circle of 280.
  const side = Math.min(STAGE.max, Math.max(STAGE.min, stage.clientWidth || STAGE.max));
  const crop: Crop = {
    w: picture.naturalWidth,
    h: picture.naturalHeight,
    rot: 0,
    z: 1,
    ox: 0,
    oy: 0,
    d: side - 2 * MARGIN,
  };
  const canvas = find<HTMLCanvasElement>('#crop-canvas');
  // The canvas gets more pixels on dense screens, but at most twice the side: 320 becomes 640 even
  // at a density of 3. This bounds the work for each frame.
  const density = Math.min(2, devicePixelRatio || 1);
  canvas.width = canvas.height = Math.round(side * density);

  let isDue = false;
  /** However much happens between two frames, it is drawn once. */
  const drawSoon = () => {
    // This runs for every change, also while a drawing is waiting, so the next move or zoom starts
    // from a corrected position.
    keepCovered(crop);
    if (isDue) return;
    isDue = true;
    requestAnimationFrame(() => {
      isDue = false;
      drawStage(canvas, picture, crop, density);
      // The previews are scaled down from the very picture that would be saved now, so they can't
      // differ from the result.
      const output = cropOutput(picture, crop);
      for (const preview of dialog.querySelectorAll<HTMLCanvasElement>('.previews canvas')) {
        penOf(preview).drawImage(output, 0, 0, preview.width, preview.height);
      }
      // The reverse of the formula in the slider's `input` handler. The scale is logarithmic, so
      // equal steps multiply the zoom equally: a zoom of 1 is at 0, and the square root of
      // `CR_MAX` is in the middle, at 500.
      const at = Math.round((Math.log(crop.z) / Math.log(CR_MAX)) * SLIDER_MAX);
      // While the slider has the focus its value is left alone, since writing the rounded position
      // back would interfere with the hand that moves it. The coloured part follows in any case:
      // 500 gives 50%.
      if (document.activeElement !== slider) slider.value = String(at);
      slider.style.setProperty('--p', `${at / (SLIDER_MAX / 100)}%`);
    });
  };
  const zoom = (z: number) => {
    crZoom(crop, z);
    drawSoon();
  };
  const move = (x: number, y: number) => {
    crop.ox += x;
    crop.oy += y;
    drawSoon();
  };

  slider.addEventListener('input', () => zoom(CR_MAX ** (Number(slider.value) / SLIDER_MAX)));
  find('#crop-out').addEventListener('click', () => zoom(crop.z / BUTTON_ZOOM));
  find('#crop-in').addEventListener('click', () => zoom(crop.z * BUTTON_ZOOM));
  find('#crop-rotate').addEventListener('click', () => {
    // Turns go in quarters and start over after the third. The photo returns to the centre because
    // its old offset was meant for the other orientation, while the zoom stays.
    Object.assign(crop, { rot: (crop.rot + 1) % 4, ox: 0, oy: 0 });
    drawSoon();
  });
  stage.addEventListener(
    'wheel',
    (event) => {
      // Keeps the page from scrolling along. The browser heeds this only because the listener is
      // registered with `passive: false`.
      event.preventDefault();
      // The exponent makes the wheel symmetrical: -100 multiplies the zoom by about 1.16 and +100
      // by about 0.86, so there and back ends where it began, unless a limit comes between.
      zoom(crop.z * Math.exp(-event.deltaY * 0.0015));
    },
    { passive: false },
  );
  stage.addEventListener('keydown', (event) => {
    const direction = KEY_MOVES[event.key];
    const step = event.shiftKey ? 30 : 8;
    if (direction) move(direction[0] * step, direction[1] * step);
    else if ('+='.includes(event.key)) zoom(crop.z * KEY_ZOOM);
    else if ('-_'.includes(event.key)) zoom(crop.z / KEY_ZOOM);
    else return;
    // Only keys that did something get here. The others have returned, so Tab, for one, still
    // leaves the stage.
    event.preventDefault();
  });
  onDrag(stage, move, (ratio) => zoom(crop.z * ratio));
  stage.focus();
  drawSoon();
}

/** One pointer moves; two also zoom. */
function onDrag(stage: HTMLElement, move: (x: number, y: number) => void, pinch: (ratio: number) => void): void {
  const pointers = new Map<number, Point>();
  stage.addEventListener('pointerdown', ({ pointerId, clientX: x, clientY: y }) => {
    // With the capture the stage keeps getting the moves of this pointer when it leaves the stage,
    // so a drag doesn't break off at the edge.
    stage.setPointerCapture(pointerId);
    pointers.set(pointerId, { x, y });
  });
  stage.addEventListener('pointermove', ({ pointerId, clientX: x, clientY: y }) => {
    const last = pointers.get(pointerId);
    if (!last) return;
    pointers.set(pointerId, { x, y });
    const other = [...pointers].find(([id]) => id !== pointerId)?.[1];
    // Each finger reports its own moves, so with two of them each counts half. If both go 10
    // pixels to the right, the photo moves by 10 and not by 20.
    const share = other ? 0.5 : 1;
    move((x - last.x) * share, (y - last.y) * share);
    // The distance to the other finger before this move. The new distance divided by it is the
    // zoom factor: from 100 to 110 pixels gives 1.1. The least distance prevents a division by
    // zero and wild jumps.
    const before = other ? Math.hypot(last.x - other.x, last.y - other.y) : 0;
    if (other && before > LEAST_PINCH) pinch(Math.hypot(x - other.x, y - other.y) / before);
  });
  for (const type of ['pointerup', 'pointercancel'] as const) {
    // A cancelled pointer has to go as well. If it stayed in the map, the next single finger would
    // be taken for the second of a pair.
    stage.addEventListener(type, ({ pointerId }) => pointers.delete(pointerId));
  }
}

function markup() {
  const step = (id: string, name: string, label: string) =>
    html`<button type="button" class="icon" id="${id}" aria-label="${label}" title="${label}">${icon(name, 'sic')}</button>`;
  return html`
    <div id="crop-stage" tabindex="0" role="img" aria-label="${t('crop.area')}"><canvas id="crop-canvas"></canvas></div>
    <div class="previews">
      <h3 data-help="help.img.crop_preview">${t('crop.preview')}</h3>
      <canvas id="crop-p160" width="160" height="160"></canvas>
      <canvas id="crop-p40" width="40" height="40"></canvas>
    </div>
    <div class="tools">
      ${step('crop-out', 'minus', t('crop.zoom_out'))}
      <input type="range" class="rng" id="crop-zoom" min="0" max="${SLIDER_MAX}" value="0" aria-label="${t('crop.zoom')}" data-help="help.img.crop_zoom">
      ${step('crop-in', 'plus', t('crop.zoom_in'))}
      <button type="button" class="btn small" id="crop-rotate" data-help="help.img.crop_rotate" data-help-after>${icon('rotate', 'sic')}${t('crop.rotate')}</button>
    </div>`;
}

function drawStage(canvas: HTMLCanvasElement, picture: HTMLImageElement, crop: Crop, density: number): void {
  const pen = penOf(canvas);
  const centre = canvas.width / 2;
  const radius = (crop.d / 2) * density;
  pen.clearRect(0, 0, canvas.width, canvas.height);
  crPaint(pen, picture, crop, centre, density);
  pen.beginPath();
  pen.rect(0, 0, canvas.width, canvas.height);
  // The circle runs against the direction of the rectangle, so the two cancel out inside it and
  // the fill darkens only what lies around the circle.
  pen.arc(centre, centre, radius, 0, 2 * Math.PI, true);
  pen.fillStyle = 'rgb(0 0 0 / .6)';
  pen.fill();
  // A new path is needed here, or the line would be drawn around the whole canvas as well.
  pen.beginPath();
  pen.arc(centre, centre, radius, 0, 2 * Math.PI);
  pen.strokeStyle = 'rgb(255 255 255 / .9)';
  pen.lineWidth = 1.5 * density;
  pen.stroke();
}

/** The square around the circle. Where the photo is transparent it is white, since a lossy file would turn it black. */
function cropOutput(picture: HTMLImageElement, crop: Crop): HTMLCanvasElement {
  const { w: side } = IMG.profile;
  const output = makeCanvas(side, side);
  const pen = penOf(output);
  pen.fillStyle = '#fff';
  pen.fillRect(0, 0, side, side);
  // The diameter of the circle is stretched to the full side of the output, so the square that is
  // saved just encloses the circle. Offsets grow by the same factor and the view stays the same.
  crPaint(pen, picture, crop, side / 2, side / crop.d);
  return output;
}

/** `scale` is in pixels of the canvas for one of the stage. */
function crPaint(pen: CanvasRenderingContext2D, picture: HTMLImageElement, crop: Crop, centre: number, scale: number) {
  // `k` turns pixels of the photo into pixels of this canvas, so the stage and the output differ
  // only in `centre` and `scale`.
  const k = crDims(crop).k * scale;
  pen.save();
  // The offset is applied before the turn, so a drag to the right moves the photo to the right
  // however it is turned. The photo is then drawn around the origin, which makes it turn about its
  // own centre.
  pen.translate(centre + crop.ox * scale, centre + crop.oy * scale);
  pen.rotate((crop.rot * Math.PI) / 2);
  pen.drawImage(picture, (-crop.w * k) / 2, (-crop.h * k) / 2, crop.w * k, crop.h * k);
  // Undoes the shift and the turn. `drawStage` goes on to draw the shade and the circle with the
  // same pen, in plain canvas coordinates.
  pen.restore();
}
