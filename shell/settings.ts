// What a test may choose about the computer that the shell pretends to run on, and what the shell writes down of the
// things that it cannot really do here.

import type { Running } from '../local/doubles.ts';

export type Point = { x: number; y: number };
export type Rectangle = { x: number; y: number; width: number; height: number };

export type Folders = Record<
  'home' | 'appData' | 'temp' | 'desktop' | 'documents' | 'downloads' | 'music' | 'pictures' | 'videos' | 'exe',
  string
>;

export type ShellSettings = {
  /** The displays' work areas, the primary one first. */
  displays?: Rectangle[];
  platform?: 'linux' | 'win32' | 'darwin';
  /** The program's language, also the first of the system's preferred ones. */
  locale?: string;
  /** The system's regional country code. */
  country?: string;
  /** Folders of the user. Those not named lie in a home folder of the run's own; "system" takes the real ones. */
  folders?: Partial<Folders> | 'system';
  /** False: the system offers no string encryption. */
  encryption?: boolean;
  /** False: no tray icon can be made. */
  tray?: boolean;
  /** False: the system shows no notifications. */
  notifications?: boolean;
  /** True: the program runs as a package of the Microsoft Store. */
  store?: boolean;
  /** The servers on this computer that stand in for the ones outside. The program's requests and its pages go there. */
  doubles?: Running;
};

export type WindowState = {
  id: number;
  title: string;
  url: string;
  bounds: Rectangle;
  normalBounds: Rectangle;
  visible: boolean;
  minimized: boolean;
  maximized: boolean;
  focused: boolean;
  /** How the program asked for it: title bar, icon, parent, preferences. */
  options: Record<string, unknown>;
};

export type DialogAnswer = string | string[] | 'cancelled';

export type ShellRecord =
  | { kind: 'open-external'; url: string }
  | { kind: 'open-path'; path: string }
  | { kind: 'show-item'; path: string }
  | { kind: 'shortcut'; path: string; operation: string; options: Record<string, unknown> }
  | { kind: 'dialog'; type: 'open' | 'save'; options: Record<string, unknown>; parent: number | null }
  | { kind: 'error-box'; title: string; content: string }
  | { kind: 'notification'; title: string; body: string; silent: boolean }
  | { kind: 'balloon'; title: string; content: string; iconType: string }
  | { kind: 'tray'; event: 'made' | 'removed' }
  | { kind: 'tooltip'; text: string }
  | { kind: 'menu'; items: unknown[] }
  | { kind: 'app'; name: string; value: unknown };
