// One song at a time, brought back at the same place when the network breaks. What plays next is the queue's matter.
//
// There are two audio elements, since the visualiser listens to one of them: its analysis stops while a phone's screen
// is off and would keep a song silent that begins then. Such a song plays on the other one.

const CHECK_MS = 5000;
/** A song that doesn't move for this long has stalled. */
const STALL_MS = 20_000;
const LONGEST_WAIT_MS = 10_000;
const RETRIES = 20;
/** So often a song that has already sounded is fetched again before anybody asks whether it is still there. */
const RETRIES_AT_ONCE = 2;
/** So often a song that is there, but doesn't play, is tried. */
const RETRIES_WHEN_THERE = 3;

export interface SoundSteps {
  /** Playing became paused or began to wait, or the other way round. */
  switched(): void;
  moved(): void;
  /** The song can be heard, for the first time or again. */
  sounded(): void;
  ended(): void;
  /** The song can't be played. */
  lost(): void;
}

let analysed: HTMLAudioElement;
let plain: HTMLAudioElement;
let inUse: HTMLAudioElement;
let steps: SoundSteps;

/** Empty while no song is wanted. */
let address = '';
let position = 0;
/** Whether the song has been heard at all, and whether since its address was last set. */
let hasSounded = false;
let isSounding = false;
let isBroken = false;
/** Nothing has come from the network that could be played. */
let isStalled = false;
let retries = 0;
let movedAt = 0;
let waiting: ReturnType<typeof setTimeout> | undefined;
/** Tells a late answer that it isn't wanted any more. */
let turn = 0;

export function openSound(wanted: SoundSteps): void {
  steps = wanted;
  [analysed, plain] = [makeElement(), makeElement()];
  inUse = analysed;
  setInterval(watch, CHECK_MS);
  addEventListener('online', () => {
    // Also a request that is still on its way was made without a network.
    if (isWaiting()) load();
  });
}

export function startSound(from: string, isAnalysed: boolean): void {
  stopWaiting();
  address = from;
  position = 0;
  hasSounded = false;
  retries = 0;
  const element = isAnalysed ? analysed : plain;
  if (element !== inUse) {
    inUse.pause();
    inUse.removeAttribute('src');
    inUse.load();
    inUse = element;
  }
  load();
}

export function stopSound(): void {
  stopWaiting();
  address = '';
  inUse.pause();
}

export function toggleSound(): void {
  stopWaiting();
  if (!inUse.paused) inUse.pause();
  else if (isBroken) load();
  else play();
}

export function isPlaying(): boolean {
  return address !== '' && !inUse.paused;
}

/** Whether the song should be heard and isn't: it is on its way, or the network is gone. */
export function isWaiting(): boolean {
  return isPlaying() && (isStalled || !isSounding);
}

/** In seconds. */
export function soundPosition(): number {
  return position;
}

/** In seconds, or 0 as long as nobody knows. */
export function soundLength(): number {
  return Number.isFinite(inUse.duration) ? inUse.duration : 0;
}

export function seekSound(to: number): void {
  position = to;
  if (inUse.readyState > 0) inUse.currentTime = to;
}

export function setSoundVolume(volume: number): void {
  for (const element of [analysed, plain]) {
    element.volume = volume;
    element.muted = volume === 0;
  }
}

/** What the visualiser listens to. */
export function analysedElement(): HTMLAudioElement {
  return analysed;
}

export function isAnalysedInUse(): boolean {
  return inUse === analysed;
}

// The elements

function makeElement(): HTMLAudioElement {
  const element = new Audio();
  element.preload = 'none';
  const on = (event: string, run: () => void) =>
    element.addEventListener(event, () => {
      if (element === inUse && address) run();
    });
  on('play', () => steps.switched());
  on('pause', () => steps.switched());
  on('loadedmetadata', () => {
    if (position > 0) inUse.currentTime = position;
  });
  on('playing', () => {
    isSounding = hasSounded = true;
    isStalled = false;
    retries = 0;
    movedAt = performance.now();
    steps.sounded();
    steps.switched();
  });
  on('waiting', tellStalled);
  on('timeupdate', () => {
    // Setting the address tells of a position 0, which is not where the song broke off.
    if (!isSounding) return;
    if (inUse.currentTime > position) movedAt = performance.now();
    position = inUse.currentTime;
    steps.moved();
  });
  on('ended', () => steps.ended());
  on('error', () => void fail());
  return element;
}

function load(): void {
  stopWaiting();
  isSounding = isBroken = false;
  movedAt = performance.now();
  inUse.src = address;
  play();
}

function play(): void {
  // A refusal leaves the player paused; a song that can't be played is told by an event.
  inUse.play().catch(() => {});
}

// Breaks

function watch(): void {
  const stands = performance.now() - movedAt > STALL_MS;
  if (stands && isPlaying() && !waiting && !inUse.ended) void fail();
}

async function fail(): Promise<void> {
  isBroken = true;
  // A song that was paused meanwhile is fetched again when the visitor goes on with it.
  if (inUse.paused) return;
  tellStalled();
  movedAt = performance.now();
  const mine = ++turn;
  if ((hasSounded && retries < RETRIES_AT_ONCE) || !navigator.onLine) return wait();
  const file = await lookForFile();
  if (mine !== turn) return;
  if (file === 'unreachable' || (file === 'there' && retries < RETRIES_WHEN_THERE)) wait();
  else steps.lost();
}

function tellStalled(): void {
  isStalled = true;
  steps.switched();
}

async function lookForFile(): Promise<'there' | 'gone' | 'unreachable'> {
  try {
    const { ok } = await fetch(address, { method: 'HEAD', cache: 'no-store' });
    return ok ? 'there' : 'gone';
  } catch {
    return 'unreachable';
  }
}

function wait(): void {
  stopWaiting();
  retries++;
  if (retries > RETRIES) steps.lost();
  else waiting = setTimeout(load, Math.min(LONGEST_WAIT_MS, 1000 * 2 ** retries));
}

/** Whatever is still to come of the last break is forgotten. */
function stopWaiting(): void {
  turn++;
  clearTimeout(waiting);
  waiting = undefined;
}
