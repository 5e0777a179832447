// Seven bars that move with the music: wide behind the row of the song that plays, small on the player's picture. Where
// the browser can't analyse the sound, they move calmly by themselves.
import { html, type Markup } from '../../../../common/html.ts';
import { page } from './page.ts';
import { analysedElement, isAnalysedInUse, isPlaying } from './sound.ts';

const VIZ_N = 7;
/** Heights while a song plays and the visitor has asked for less motion. */
const REST = [0.3, 0.5, 0.38, 0.6, 0.44, 0.52, 0.34];
const LOW = 0.12;
const LOWEST_HZ = 60;
const HIGHEST_HZ = 11_000;
const FFT_SIZE = 256;
const SMOOTHING = 0.55;
/** How much of the way to its target a bar goes in one frame. */
const RISE = 0.45;
const FALL = 0.12;

interface Analysis {
  context: AudioContext;
  analyser: AnalyserNode;
  bytes: Uint8Array<ArrayBuffer>;
  bands: Band[];
}

/** Which of the analyser's values a bar follows; the end isn't included. */
type Band = [from: number, end: number];

const levels: number[] = new Array(VIZ_N).fill(0);
/** How each bar moves by itself. */
const phases = levels.map(() => ({ phase: between(0, 6.3), speed: between(2.1, 4.7), swell: between(0.7, 1.6) }));
let wide: HTMLElement | undefined;
/** Decided with the first song. */
let mode: '' | 'anim' | 'audio' = '';
let analysis: Analysis | undefined;
let frame = 0;

export function setUpVisualiser(): void {
  document.addEventListener('visibilitychange', vizKick);
  page.still.addEventListener('change', vizKick);
}

export function vizBars(): Markup {
  return html`${levels.map(() => html`<span class="tvr-viz-bar"></span>`)}`;
}

/** The music's present levels, 0 to 1. */
export function vizLevels(): readonly number[] {
  return levels;
}

export function isAnalysing(): boolean {
  return mode === 'audio';
}

/** To be called with each song that starts: browsers allow it only after the visitor did something. */
export function vizConnect(): void {
  if (!mode) {
    mode = 'anim';
    if (canAnalyse()) connect();
  }
  wake();
}

export function vizKick(): void {
  if (!frame && mode) frame = requestAnimationFrame(vizFrame);
}

/** Moves the wide bars into the row that plays, or takes them away. */
export function placeViz(row: Element | undefined): void {
  wide ??= makeWide();
  if (!row) wide.remove();
  else if (wide.parentElement !== row) row.prepend(wide);
  vizKick();
}

/** The bars share the audible range evenly, as the ear hears it. */
export function bandsOf(n: number, rate: number): Band[] {
  const width = rate / 2 / n;
  const highest = Math.min(HIGHEST_HZ, rate / 2);
  const edge = (i: number) => LOWEST_HZ * (highest / LOWEST_HZ) ** (i / VIZ_N);
  return levels.map((_, i) => {
    const from = Math.max(1, Math.floor(edge(i) / width));
    return [from, Math.min(n, Math.max(from + 1, Math.ceil(edge(i + 1) / width)))];
  });
}

// Analysis

/** iPhones and iPads stop the analysis, and with it the sound, as soon as their screen is off. */
function canAnalyse(): boolean {
  const { userAgent, platform, maxTouchPoints } = navigator;
  const isApplePhone = /iPhone|iPad|iPod/.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
  return 'AudioContext' in window && !isApplePhone;
}

function connect(): void {
  try {
    const context = new AudioContext();
    const analyser = context.createAnalyser();
    analyser.fftSize = FFT_SIZE;
    analyser.smoothingTimeConstant = SMOOTHING;
    context.createMediaElementSource(analysedElement()).connect(analyser).connect(context.destination);
    const n = analyser.frequencyBinCount;
    analysis = { context, analyser, bytes: new Uint8Array(n), bands: bandsOf(n, context.sampleRate) };
    analysedElement().addEventListener('playing', wake);
    mode = 'audio';
  } catch {
    // The bars move by themselves.
  }
}

function wake(): void {
  if (analysis && analysis.context.state !== 'running') analysis.context.resume().catch(() => {});
}

// Drawing

function vizFrame(now: number): void {
  frame = 0;
  const plays = isPlaying();
  if (!plays || document.hidden || page.still.matches) {
    levels.fill(0);
    setBars((i) => (plays && page.still.matches ? REST[i]! : LOW));
    return;
  }
  const targets = heard() ?? imagined(now / 1000);
  for (const [i, target] of targets.entries()) {
    const gap = target - levels[i]!;
    levels[i]! += gap * (gap > 0 ? RISE : FALL);
  }
  setBars((i) => LOW + (1 - LOW) * levels[i]!);
  vizKick();
}

function heard(): number[] | undefined {
  if (!analysis || !isAnalysedInUse()) return undefined;
  const { analyser, bytes, bands } = analysis;
  analyser.getByteFrequencyData(bytes);
  return bands.map(([from, end], i) => {
    const sum = bytes.subarray(from, end).reduce((all, byte) => all + byte, 0);
    // High notes are weaker by nature.
    return Math.min(1, (sum / Math.max(1, end - from) / 255) ** 1.6 * (1 + 0.18 * i));
  });
}

function imagined(seconds: number): number[] {
  return phases.map(
    ({ phase, speed, swell }) =>
      0.2 + 0.65 * Math.abs(Math.sin(seconds * speed + phase)) * (0.55 + 0.45 * Math.sin(seconds * swell + 2 * phase)),
  );
}

function setBars(height: (i: number) => number): void {
  for (const bars of [wide, page.player?.querySelector('.tvr-viz-mini')]) {
    for (const [i, bar] of Array.from(bars?.children ?? []).entries()) {
      (bar as HTMLElement).style.transform = `scaleY(${height(i).toFixed(3)})`;
    }
  }
}

function between(least: number, most: number): number {
  return least + Math.random() * (most - least);
}

function makeWide(): HTMLElement {
  const made = document.createElement('span');
  made.className = 'tvr-viz';
  made.ariaHidden = 'true';
  made.innerHTML = vizBars().text;
  return made;
}
