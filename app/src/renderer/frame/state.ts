// What the whole page knows: the bridge to the main process, the settings as read at the start, and the one state
// object `S`. Every field of `S` has one owner that writes it; everybody may read.

import { pollOf } from '../../../common/poll.ts';
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import type { Album, Member as CatalogMember, Playlist, Site, Snapshot, Track } from '../../../common/snapshot.ts';
import type { Bridge } from '../../bridge/table.ts';
import type { SavedSettings, SettingsPatch, SettingsView } from '../../program/bridge.ts';
import { ACCOUNT } from '../account/state.ts';
import { LIBRARY } from '../library/state.ts';
import { PLAYING } from '../play/state.ts';
import { SIDE } from '../side/state.ts';
import type { ViewRecord } from './registry.ts';

/** Everything that the page asks of the computer or of a server goes through here. */
export const tvr = (globalThis as unknown as { tvr: Bridge }).tvr;

/** The settings. Read them, change them with `saveSet`. Tests of single modules have those of a new installation. */
export let SET: SavedSettings = globalThis.SETTINGS ?? ({ lang: 'en', seen: {} } as SavedSettings);
const atOpening = SET as SettingsView;

/** Language of the page, for its whole life: another one needs a restart of the program. */
export const LANG: string = SET.lang || (/^ko/i.test(globalThis.navigator?.language ?? '') ? 'ko' : 'en');

/** The computer's country as two capital letters, or nothing. */
export const CC: string = /^[a-z]{2}$/i.test(atOpening.country ?? '') ? atOpening.country.toUpperCase() : '';

/** Another one after every installation and update of the program. */
export const INSTALL: string = atOpening.install ?? '';

/** Saves changed settings and answers all of them. */
export async function saveSet(patch: SettingsPatch): Promise<SavedSettings> {
  SET = await tvr.setSettings(patch);
  return SET;
}

/** Takes over the service's minimum intervals, which come with a snapshot. */
export function readIntervals(snapshot: Snapshot): void {
  const { snap: pollSnap, send: pollSend } = pollOf(snapshot);
  SET = { ...SET, pollSnap, pollSend };
}

/** A number for songs of the catalog; `L:…` on this computer, `C:…` and `U:…` on an artist's own site. */
export type TrackId = number | string;

/** A song as the page knows it, wherever it comes from. */
export type Song = Omit<Track, 'id' | 's' | 'f'> & {
  id: TrackId;
  /** Missing on songs that are not in the catalog. */
  s?: number;
  f?: number;
  /** On this computer, and its album there. */
  loc?: 1;
  al?: string;
  /** Number of the artist channel that it was read from. */
  ch?: number;
};

/** The catalog and the place in it are the frame's. Everything else is declared by its owner and joined here. */
export const S = {
  // Owner: catalog.ts. All of it is made anew with every snapshot.
  snap: null as Snapshot | null,
  /** Address of the service without a slash at its end. */
  base: SERVICE_ORIGIN,
  tr: new Map<TrackId, Song>(),
  site: new Map<number, Site>(),
  alb: new Map<number, Album>(),
  pl: new Map<number, Playlist>(),
  mem: new Map<number, CatalogMember>(),
  /** Track to its album, track to the playlists that list it. */
  albOf: new Map<TrackId, number>(),
  plOf: new Map<TrackId, number[]>(),
  /** Newest first. */
  bySite: new Map<number, Track[]>(),
  albBySite: new Map<number, Album[]>(),

  // Owner: nav.ts
  nav: [] as ViewRecord[],
  navAt: -1,

  ...PLAYING,
  ...ACCOUNT,
  ...LIBRARY,
  ...SIDE,
};
