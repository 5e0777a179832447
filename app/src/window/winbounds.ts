// Where the main window opens and what is remembered of its place. Pure rules, without a display.

export const DEF_W = 1440;
export const DEF_H = 900;
export const MIN_W = 980;
export const MIN_H = 640;

const LEAST = 200;
const MOST = 20_000;

/** A display without its taskbar, dock or menu bar. */
export type Area = { x: number; y: number; width: number; height: number };
/** The content of `window.json`: the bounds while not maximised, and whether it was. */
export type Saved = { x?: number; y?: number; w: number; h: number; max: boolean };
export type Placement = {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  max: boolean;
  /** The shell centres the window; otherwise `x` and `y` say where it stands. */
  center: boolean;
  x?: number;
  y?: number;
};

/** The placement when nothing is known about the displays. */
export function unfitted(width = DEF_W, height = DEF_H): Placement {
  return { width, height, minWidth: MIN_W, minHeight: MIN_H, max: false, center: true };
}

/** Back where it was if at least a quarter of it is still on a display, else centred on the primary one. */
export function fit(saved: unknown, areas: Area[], primary: Area): Placement {
  const s = clean(saved);
  const old = s && s.x !== undefined && s.y !== undefined ? { x: s.x, y: s.y, width: s.w, height: s.h } : undefined;
  const home = old && mostCovered(old, areas);
  const area = home ?? primary;
  const minWidth = Math.min(MIN_W, area.width);
  const minHeight = Math.min(MIN_H, area.height);
  const width = Math.max(minWidth, Math.min(s?.w ?? DEF_W, area.width));
  const height = Math.max(minHeight, Math.min(s?.h ?? DEF_H, area.height));
  const place = home
    ? {
        x: Math.min(Math.max(old!.x, area.x), area.x + area.width - width),
        y: Math.min(Math.max(old!.y, area.y), area.y + area.height - height),
      }
    : {
        x: area.x + Math.round((area.width - width) / 2),
        y: area.y + Math.round((area.height - height) / 2),
      };
  return { width, height, minWidth, minHeight, max: s?.max ?? false, center: false, ...place };
}

export function toSave(bounds: Area, max: boolean): Saved {
  const { x, y, width, height } = bounds;
  return { x: Math.round(x), y: Math.round(y), w: Math.round(width), h: Math.round(height), max };
}

/** The saved object tidied, or nothing when it has no usable size. */
export function clean(saved: unknown): Saved | undefined {
  if (typeof saved !== 'object' || saved === null) return undefined;
  const raw = saved as Record<string, unknown>;
  const whole = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : undefined);
  const [x, y, w, h] = [raw.x, raw.y, raw.w, raw.h].map(whole);
  if (w === undefined || h === undefined || Math.min(w, h) < LEAST || Math.max(w, h) > MOST) return undefined;
  return { x, y, w, h, max: !!raw.max };
}

/** The area that shows most of the window, the first of equals, unless it's less than a quarter of it. */
function mostCovered(window: Area, areas: Area[]): Area | undefined {
  let best = 0;
  let found: Area | undefined;
  for (const area of areas) {
    const covered = overlap(window, area);
    if (covered > best) [best, found] = [covered, area];
  }
  return best >= (window.width * window.height) / 4 ? found : undefined;
}

function overlap(a: Area, b: Area): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}
