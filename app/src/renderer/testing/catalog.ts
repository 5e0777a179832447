// Small catalogs for the tests of the catalog's screens, and the page that shows them.
import type { Album, Playlist, Site, Snapshot, Track } from '../../../common/snapshot.ts';
import type { ViewRecord } from '../frame/registry.ts';
import type { CatalogPage } from './catalogpage.ts';
import { type OpenPage, openPage, type PageOptions } from './harness.ts';

declare const catalog: CatalogPage;

type Parts = {
  tracks?: (Partial<Track> & { id: number })[];
  sites?: (Partial<Site> & { id: number })[];
  albums?: (Partial<Album> & { id: number })[];
  playlists?: (Partial<Playlist> & { id: number })[];
} & Partial<Omit<Snapshot, 'tracks' | 'sites' | 'albums' | 'playlists'>>;

export function small({ tracks = [], sites = [], albums = [], playlists = [], ...rest }: Parts): Snapshot {
  return {
    v: 1,
    at: '2026-03-14T21:04:00Z',
    hash: 'a',
    base: 'https://tavrin.test',
    labels: { en: { g: { pop: 'Pop', city: 'City pop' }, m: { calm: 'Calm', warm: 'Warm' }, main: ['pop'], p: {} } },
    charts: { global: [], genre: {} },
    tracks: tracks.map((track) => ({ t: `Song ${track.id}`, a: 'Mina', s: 1, d: 180, f: track.id, u: '', ...track })),
    sites: sites.map((site) => ({ n: `Site ${site.id}`, a: '', u: `https://site${site.id}.example/`, ...site })),
    albums: albums.map((album) => ({ t: `Album ${album.id}`, a: '', s: 1, tr: [], f: album.id, ...album })),
    playlists: playlists.map((playlist) => ({ t: `List ${playlist.id}`, tr: [], ...playlist })),
    ...rest,
  };
}

/** `count` songs from number `from` on, all alike. */
export function songs(count: number, from: number, like: Partial<Track> = {}): (Partial<Track> & { id: number })[] {
  return Array.from({ length: count }, (_, i) => ({ id: from + i, ...like }));
}

export type CatalogStage = OpenPage & {
  go(record: ViewRecord): Promise<void>;
  /** The texts of the elements that match inside the centre and can be seen. */
  texts(selector: string): Promise<string[]>;
};

/** A small window: what is drawn in software costs by the pixel. */
const SIZE: [number, number] = [1000, 680];

export async function openCatalog(snapshot: Snapshot, options: PageOptions = {}): Promise<CatalogStage> {
  const stage = await openPage({
    snapshot,
    entry: new URL('./catalogpage.ts', import.meta.url),
    size: SIZE,
    ...options,
  });
  return {
    ...stage,
    go: (record) => stage.page.evaluate((view) => catalog.go(view), record),
    texts: (selector) =>
      stage.page
        .locator(`#center :is(${selector})`)
        .evaluateAll((all) =>
          all.filter((one) => one.checkVisibility()).map((one) => one.textContent!.replace(/\s+/g, ' ').trim()),
        ),
  };
}
