// What the page asks about the program itself: its settings, folders, the browser, a restart.
import { request, sync } from '../bridge/kinds.ts';

export type LocalFolder = { path: string; on: boolean; user?: boolean };

/** The content of `settings.json`. */
export type Settings = {
  lang: string;
  /** Minutes. */
  snapEvery: number;
  sendEvery: number;
  local: { show: boolean; folders: LocalFolder[] };
  /** One-time notices that were shown: true, or when. */
  seen: Record<string, boolean | number | string>;
  /** The member's main artist site, 0 when none is chosen. */
  mainCh: number;
  /** Lower case, or nothing. */
  chartCountry: string;
  chartLang: string;
  /** Account key to the time at which its owner's e-mail check passed. */
  verifiedAcc?: Record<string, number>;
  /** Channels for which the listener asked not to be asked again. */
  adminNoAsk?: Record<string, boolean>;
  skin?: string;
};

export type SettingsPatch = { [K in keyof Settings]?: K extends 'local' | 'seen' ? Partial<Settings[K]> : Settings[K] };

/** What a saved change answers. */
export type SavedSettings = Settings & {
  langs: string[];
  /** The shortest snapshot interval, and the service's own minimums where it names any; all in minutes. */
  snapMin: number;
  pollSnap: number | null;
  pollSend: number | null;
};

export type SettingsView = SavedSettings & {
  /** Changes with every new installation or update. */
  install: string;
  /** Two upper-case letters, or nothing. */
  country: string;
  gamesTest: boolean;
};

export type ProgramInfo = { version: string; base: string; locale: string; platform: string; store: boolean };

export const PROGRAM = {
  open: request<(url: string) => void>(),
  settingsSync: sync<() => SettingsView>(),
  setSettings: request<(patch: SettingsPatch) => SavedSettings>(),
  pickDir: request<(start?: string) => string | null>(),
  openDir: request<(dir: string) => boolean>(),
  relaunch: request<() => void>(),
  info: request<() => ProgramInfo>(),
};
