// Pictures of songs and albums, and the banner: a part of the picture under a movable frame, or the whole of it.
import { html } from '../../../../../../common/html.ts';
import { t } from '../../../shared/texts.ts';
import { openPictureDialog } from './dialog.ts';
import { type Frame, frameRect, IMG, type Kind, LARGE_KB, lgSize, moveFrameTo, type Size } from './geometry.ts';
import type { OnDone } from './images.ts';
import { avgColor, makeCanvas, penOf, toWebp } from './webp.ts';

/**
 * The room for the picture in CSS pixels. openImgEditor shrinks a picture to fit in it and leaves
 * a smaller one at its own size.
 */
const STAGE: Size = { w: 480, h: 320 };
const RESULT_MAX = 200;
const KEYS: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/**
 * The one state of an open editor. The slider writes `fs`, moveFrameTo writes `fx` and `fy`, the
 * radio buttons write `mode`; drawing and saving read it afresh, so a change shows only after
 * `draw` has run.
 */
interface Editing extends Frame {
  kind: Kind;
  picture: HTMLImageElement;
  size: Size;
  /** A part of the picture, or the whole. */
  mode: 'crop' | 'fit';
}

/**
 * Reads the natural size at once, so the picture has to be decoded before it comes here.
 */
export function openImgEditor(kind: Kind, picture: HTMLImageElement, onDone: OnDone): void {
  const size = { w: picture.naturalWidth, h: picture.naturalHeight };
  const ed: Editing = { kind, picture, size, mode: 'crop', fs: 1, fx: 0.5, fy: 0.5 };
  const { w, h, kb } = IMG[kind];
  const dialog = openPictureDialog(
    picture,
    {
      name: 'edit',
      title: t(`img.title.${kind}`),
      help: 'help.img.editor',
      hint: t('img.size_note', { w, h, kb }),
      body: markup(kind),
      save: t('img.save'),
      saveHelp: 'help.img.save',
    },
    () => save(ed, onDone),
  );
  const find = <T extends Element>(selector: string) => dialog.querySelector<T>(selector)!;
  const canvas = find<HTMLCanvasElement>('#imged-canvas');
  // The width can be measured only because openPictureDialog has already put the dialog on the
  // page. A width of 0 falls back to the full stage.
  const room = Math.min(STAGE.w, canvas.parentElement!.clientWidth || STAGE.w);
  // A picture of 2000 by 1000 in a room of 480 gets min(0.24, 0.32, 1) = 0.24 and is shown as 480
  // by 240. At a density of 2 the canvas then holds 960 by 480 pixels.
  const scale = Math.min(room / size.w, STAGE.h / size.h, 1);
  const density = Math.min(2, devicePixelRatio || 1);
  // At least one pixel: a strip of 10000 by 10 would otherwise round to a height of 0.
  canvas.width = Math.max(1, Math.round(size.w * scale * density));
  canvas.height = Math.max(1, Math.round(size.h * scale * density));
  canvas.style.setProperty('--w', `${Math.max(1, Math.round(size.w * scale))}px`);

  const slider = find<HTMLInputElement>('#imged-zoom');
  const draw = () => {
    find<HTMLElement>('.tools').hidden = ed.mode === 'fit';
    // Turns 0.3 to 1 into 0 to 100 percent: 0.65 gives 0.35 / 0.007 = 50.
    slider.style.setProperty('--p', `${(ed.fs - 0.3) / 0.007}%`);
    drawStage(canvas, ed);
    drawResult(find('#imged-out'), ed);
  };
  slider.addEventListener('input', () => {
    ed.fs = Number(slider.value) / 100;
    draw();
  });
  // The radio buttons' events bubble up to the dialog. The slider sends `change` too, hence the
  // look at the name.
  dialog.addEventListener('change', ({ target }) => {
    if ((target as HTMLInputElement).name !== 'imged-mode') return;
    ed.mode = (target as HTMLInputElement).value as Editing['mode'];
    draw();
  });
  bindFrameDrag(canvas, ed, draw);
  find<HTMLElement>('#imged-save').focus();
  draw();
}

/**
 * The checked mode and the slider's 100 have to agree with the `mode` and `fs` that openImgEditor
 * starts with, as nothing copies one to the other at the start.
 */
function markup(kind: Kind) {
  const mode = (value: Editing['mode'], text: string) =>
    html`<label class="check"><input type="radio" name="imged-mode" value="${value}" ${value === 'crop' && html`checked`}><span data-help="help.img.mode_${value}">${text}</span></label>`;
  return html`
    <div class="stage"><canvas id="imged-canvas" tabindex="0" role="img" aria-label="${t('img.drag_help')}"></canvas></div>
    <div class="side">
      <div class="modes">${mode('crop', t('img.mode.crop'))}${mode('fit', t(kind === 'banner' ? 'img.mode.fit_free' : 'img.mode.fit'))}</div>
      <h3 data-help="help.img.result">${t('img.result')}</h3>
      <canvas id="imged-out"></canvas>
    </div>
    <div class="tools">
      <label for="imged-zoom" data-help="help.img.frame">${t('img.frame_size')}</label>
      <input type="range" class="rng" id="imged-zoom" min="30" max="100" value="100">
      <p class="muted">${t('img.drag_help')}</p>
    </div>`;
}

const frameOf = (ed: Editing) => frameRect(ed.size, IMG[ed.kind], ed);

function drawStage(canvas: HTMLCanvasElement, ed: Editing): void {
  const pen = penOf(canvas);
  // From the picture's pixels to those of the canvas, which already include the screen's density.
  const scale = canvas.width / ed.size.w;
  pen.clearRect(0, 0, canvas.width, canvas.height);
  pen.drawImage(ed.picture, 0, 0, canvas.width, canvas.height);
  if (ed.mode === 'fit') return;
  const frame = frameOf(ed);
  const [x, y, w, h] = [frame.x * scale, frame.y * scale, frame.w * scale, frame.h * scale];
  pen.beginPath();
  pen.rect(0, 0, canvas.width, canvas.height);
  pen.rect(x, y, w, h);
  pen.fillStyle = 'rgb(0 0 0 / .5)';
  // With `evenodd` the frame lies inside both rectangles and stays clear, while the rest lies
  // inside one and is darkened.
  pen.fill('evenodd');
  pen.strokeStyle = '#fff';
  pen.lineWidth = 2;
  // A line of 2 is drawn half to either side of its path. One pixel inwards keeps it whole where
  // the frame touches the canvas's edge.
  pen.strokeRect(x + 1, y + 1, w - 2, h - 2);
}

function drawResult(canvas: HTMLCanvasElement, ed: Editing): void {
  // Goes through the same function as `save`, so the preview has the framing and ground of the
  // stored picture. A banner of 1600 by 400 is shown as 200 by 50.
  const output = renderOutput(ed);
  const scale = Math.min(1, RESULT_MAX / output.width);
  canvas.width = Math.max(1, Math.round(output.width * scale));
  canvas.height = Math.max(1, Math.round(output.height * scale));
  penOf(canvas).drawImage(output, 0, 0, canvas.width, canvas.height);
}

/** The picture as it will be stored; with `side` the larger square. */
function renderOutput(ed: Editing, side?: number): HTMLCanvasElement {
  const { picture, size, mode } = ed;
  const isBanner = ed.kind === 'banner';
  const full: Size = side ? { w: side, h: side } : IMG[ed.kind];
  if (mode === 'crop') {
    const { x, y, w, h } = frameOf(ed);
    // A banner isn't enlarged: a frame 900 wide gives 900 by 225. The square kinds come out at
    // their full size, even from a smaller frame.
    const across = isBanner ? Math.min(full.w, Math.round(w)) : full.w;
    const output = makeCanvas(across, (across * full.h) / full.w);
    penOf(output).drawImage(picture, x, y, w, h, 0, 0, output.width, output.height);
    return output;
  }
  const fit = Math.min(full.w / size.w, full.h / size.h);
  if (isBanner) {
    // A whole banner keeps its shape and gets no ground: 3200 by 1600 has a fit of 0.25 and
    // becomes 800 by 400.
    const scale = Math.min(1, fit);
    const output = makeCanvas(size.w * scale, size.h * scale);
    penOf(output).drawImage(picture, 0, 0, output.width, output.height);
    return output;
  }
  const output = makeCanvas(full.w, full.h);
  const pen = penOf(output);
  pen.fillStyle = groundOf(picture);
  // Has to come before the picture, which it would cover otherwise. A cover from 400 by 300 is
  // drawn as 200 by 150, with 25 pixels of ground above and below.
  pen.fillRect(0, 0, full.w, full.h);
  const [w, h] = [size.w * fit, size.h * fit];
  pen.drawImage(picture, (full.w - w) / 2, (full.h - h) / 2, w, h);
  return output;
}

/** What a whole picture lies on where it leaves room: its own average colour. */
function groundOf(picture: HTMLImageElement): string {
  // Squeezing the picture into 256 pixels does most of the averaging. If all of them are too
  // faint, avgColor gives an empty text and the ground is white.
  const small = makeCanvas(16, 16);
  penOf(small).drawImage(picture, 0, 0, small.width, small.height);
  return avgColor(small) || '#fff';
}

async function save(ed: Editing, onDone: OnDone): Promise<void> {
  // How many pixels the source has for the side of a square. A cover framed 350 wide gets a large
  // one of 350; taken whole from 1000 by 700 it gets the upper limit, 800.
  const source = ed.mode === 'crop' ? frameOf(ed).w : Math.max(ed.size.w, ed.size.h);
  const side = lgSize(ed.kind, source);
  // Both canvases are drawn before the first `await`. The dialog is still open while files are
  // made, and a frame moved then can't make the two sizes differ.
  const large = side ? renderOutput(ed, side) : null;
  const small = await toWebp(renderOutput(ed), IMG[ed.kind].kb);
  // The small picture is what counts; without a large one it is shown larger than it is.
  await onDone(small, large && (await toWebp(large, LARGE_KB).catch(() => null)), '');
}

/** The frame follows the pointer and the arrow keys. A press beside it brings it there. */
function bindFrameDrag(canvas: HTMLCanvasElement, ed: Editing, draw: () => void): void {
  const moveTo = (x: number, y: number) => {
    moveFrameTo(ed, x, y, ed.size, frameOf(ed));
    draw();
  };
  // From the frame's corner to the pointer, in the picture's pixels; undefined while nothing is
  // dragged.
  let held: { x: number; y: number } | undefined;
  const pointAt = ({ clientX, clientY }: PointerEvent) => {
    // Measured at each event, so scrolling or a new layout does no harm. One scale serves both
    // directions, as the canvas has the picture's shape.
    const shown = canvas.getBoundingClientRect();
    const scale = ed.size.w / shown.width;
    return { x: (clientX - shown.left) * scale, y: (clientY - shown.top) * scale };
  };
  canvas.addEventListener('pointerdown', (event) => {
    if (ed.mode === 'fit') return;
    const { x, y } = pointAt(event);
    const before = frameOf(ed);
    const isInside = x >= before.x && x <= before.x + before.w && y >= before.y && y <= before.y + before.h;
    if (!isInside) moveTo(x - before.w / 2, y - before.h / 2);
    // Read again, since moveTo may have stopped at the picture's edge. With the old frame the
    // first move would make it jump.
    const frame = frameOf(ed);
    held = { x: x - frame.x, y: y - frame.y };
    // Keeps the moves and the release coming here when the pointer leaves the canvas; without it a
    // drag could go on after the button is up.
    canvas.setPointerCapture(event.pointerId);
  });
  canvas.addEventListener('pointermove', (event) => {
    if (!held) return;
    const { x, y } = pointAt(event);
    moveTo(x - held.x, y - held.y);
  });
  for (const type of ['pointerup', 'pointercancel'] as const) {
    canvas.addEventListener(type, () => {
      held = undefined;
    });
  }
  canvas.addEventListener('keydown', (event) => {
    const direction = KEYS[event.key];
    if (!direction || ed.mode === 'fit') return;
    // Only for arrow keys that move the frame, which would scroll the page as well. Other keys,
    // such as Tab, keep their effect.
    event.preventDefault();
    const { x, y, w } = frameOf(ed);
    // A twentieth of the frame's width, but at least 2 of the picture's pixels: a frame of 350
    // moves by 17.5.
    const step = Math.max(2, w / 20);
    moveTo(x + direction[0] * step, y + direction[1] * step);
  });
}
