// What the music looks like: a mirrored spectrum behind the player bar, four small bars over the picture, and a light
// that rises with the loudness. Games that react to music read the same levels.
import { atStart } from '../frame/registry.ts';
import { $ } from '../frame/text.ts';
import { audio } from './audio.ts';

const BANDS = 48;
/** The bins of the analyser that the bands share out among themselves, narrow ones for low notes. */
const LOWEST = 2;
const HIGHEST = 760;
const GAP = 3;
const BAR_MIN = 2;
const SILENT = 0.004;
const RISE = 0.55;
const FALL = 0.09;
/** The bands that the small bars show. */
const SMALL = [3, 12, 21, 30];
const ACCENT = '#8f7dff';
const GAME_LEVELS = 7;

export const Viz = {
  analyser: null as AnalyserNode | null,
  failed: false,
  /** Loudness of each frequency bin, as the analyser writes it. */
  data: new Uint8Array(1024),
  /** Smoothed level of each band, 0 to 1. */
  h: new Float32Array(BANDS),
  peak: 0,
  on: false,
  raf: 0,

  /** Leads the sound through the analyser. Without one the music plays all the same. */
  attach(): void {
    if (Viz.failed) return;
    try {
      Viz.analyser ??= chain();
      const context = Viz.analyser.context as AudioContext;
      if (context.state !== 'running') context.resume().catch(() => {});
    } catch {
      Viz.failed = true;
    }
  },

  start(): void {
    Viz.on = true;
    $('player').classList.add('viz-on');
    if (!Viz.raf) Viz.loop();
  },

  /** The bars sink from here on; the loop ends with the last one. */
  stop(): void {
    Viz.on = false;
    $('player').classList.remove('viz-on');
  },

  /** The level of one of `n` bands right now. */
  band(i: number, n: number): number {
    const edge = (at: number) => Math.floor(LOWEST * (HIGHEST / LOWEST) ** (at / n));
    const from = edge(i);
    const to = Math.max(from + 1, edge(i + 1));
    let loudest = 0;
    for (let bin = from; bin < to; bin++) loudest = Math.max(loudest, Viz.data[bin]!);
    return loudest / 255;
  },

  loop(): void {
    Viz.raf = requestAnimationFrame(Viz.loop);
    const canvas = $<HTMLCanvasElement>('viz');
    if (!canvas) return;
    const moving = listen();
    // Who wants no motion sees none, and the page has nothing to draw.
    if (!still?.matches) {
      draw(canvas);
      showLevels();
    }
    if (Viz.on || moving) return;
    cancelAnimationFrame(Viz.raf);
    Viz.raf = 0;
    Viz.peak = 0;
    showLevels();
    canvas.getContext('2d')?.clearRect(0, 0, canvas.width, canvas.height);
  },
};

/** Seven levels from low to high for a running game. */
export function levels(): number[] {
  return Array.from({ length: GAME_LEVELS }, (_, k) => {
    const from = Math.floor((k * BANDS) / GAME_LEVELS);
    const to = Math.floor(((k + 1) * BANDS) / GAME_LEVELS);
    return Math.min(1, Math.max(...Viz.h.subarray(from, to)));
  });
}

function chain(): AnalyserNode {
  const context = new AudioContext();
  const analyser = new AnalyserNode(context, { fftSize: 2048, smoothingTimeConstant: 0.72 });
  context.createMediaElementSource(audio).connect(analyser).connect(context.destination);
  return analyser;
}

/** Moves every band towards what is heard: up fast, down slowly. Answers whether anything is still up. */
function listen(): boolean {
  const hears = Viz.on && Viz.analyser;
  if (hears) hears.getByteFrequencyData(Viz.data);
  let moving = false;
  for (let i = 0; i < BANDS; i++) {
    const before = Viz.h[i]!;
    const level = hears ? Viz.band(i, BANDS) ** 1.6 : 0;
    Viz.h[i] = before + (level - before) * (level > before ? RISE : FALL);
    if (Viz.h[i]! > SILENT) moving = true;
  }
  return moving;
}

const still = globalThis.matchMedia?.('(prefers-reduced-motion: reduce)');

function draw(canvas: HTMLCanvasElement): void {
  const ratio = devicePixelRatio || 1;
  const { clientWidth: width, clientHeight: height } = canvas;
  const [w, h] = [Math.round(width * ratio), Math.round(height * ratio)];
  if (canvas.width !== w || canvas.height !== h) Object.assign(canvas, { width: w, height: h });
  const pen = canvas.getContext('2d');
  if (!pen) return;
  pen.setTransform(ratio, 0, 0, ratio, 0, 0);
  pen.clearRect(0, 0, width, height);

  const colour = accent();
  const light = pen.createLinearGradient(0, height, 0, 0);
  light.addColorStop(0, colour);
  light.addColorStop(0.65, `${colour}99`);
  light.addColorStop(1, `${colour}00`);
  pen.fillStyle = light;
  const bar = Math.max(BAR_MIN, (width - GAP * (2 * BANDS - 1)) / (2 * BANDS));
  for (let i = 0; i < BANDS; i++) {
    const tall = Math.max(1.5, Viz.h[i]! * height * 0.92);
    pen.globalAlpha = 0.78 - (i / BANDS) * 0.33;
    for (const left of [width / 2 - (i + 1) * (bar + GAP) + GAP / 2, width / 2 + i * (bar + GAP) + GAP / 2]) {
      pen.beginPath();
      pen.roundRect(left, height - tall, bar, tall, [2, 2, 0, 0]);
      pen.fill();
    }
  }
  pen.globalAlpha = 1;
}

/** The small bars over the picture, and the light under the bar. */
function showLevels(): void {
  const bars = document.querySelectorAll<HTMLElement>('#np-art .eq i');
  SMALL.forEach((band, i) => {
    bars[i]?.style.setProperty('--up', still?.matches ? '' : (0.15 + Viz.h[band]! * 0.85).toFixed(3));
  });
  const mean = Viz.h.reduce((sum, level) => sum + level, 0) / BANDS;
  Viz.peak += (mean - Viz.peak) * 0.08;
  $('player').style.setProperty('--glow', Math.min(1, Viz.peak * 2.2).toFixed(3));
}

function accent(): string {
  const colour = getComputedStyle(document.documentElement).getPropertyValue('--accent').trim();
  return /^#[0-9a-f]{6}$/i.test(colour) ? colour : ACCENT;
}

atStart('playback', () => {
  audio.addEventListener('play', () => {
    Viz.attach();
    Viz.start();
  });
  audio.addEventListener('pause', Viz.stop);
});
