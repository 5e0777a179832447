// Reads what an artist site writes into its visitor page for programs. A site may be older or newer than this player, so
// every field is looked at.
import { asRecord } from '../base/files.ts';
import type { ChannelData } from './bridge.ts';

const DATA = '<script type="application/json" id="tvr-data">';
/** Some sites keep the data in a file of their own. */
const DATA_FILE = /<script\b[^>]*\bid="tvr-data"[^>]*\bdata-src="(\/[a-z0-9_.-]{1,40})"/;
const PROFILE = /<img class="tvr-profile" src="([^"]*)"/;

/** The data in the page, or the path of its file; nothing in any other page. */
export function findData(page: string): { json: string } | { file: string } | undefined {
  const start = page.indexOf(DATA);
  if (start >= 0) return { json: page.slice(start + DATA.length).split('</script>', 1)[0]! };
  const file = DATA_FILE.exec(page)?.[1];
  return file?.endsWith('.json') ? { file } : undefined;
}

/** Address of the profile picture as it stands in the page, or an empty text. */
export const findProfile = (page: string) => PROFILE.exec(page)?.[1]?.replaceAll('&amp;', '&') ?? '';

/** Nothing when the data isn't a site's. `full` gives a picture's full address. */
export function readData(json: unknown, full: (address: string) => string): ChannelData | undefined {
  const { site: about, tracks, albums, menus, socials } = asRecord(json);
  if (!Array.isArray(tracks) || !Array.isArray(albums)) return undefined;
  const site = asRecord(about);
  return {
    name: text(site['name']),
    artist: text(site['artist_name']),
    description: text(site['description']),
    tracks: tracks.map(asRecord).flatMap((track) => {
      const id = text(track['id']);
      if (!id) return [];
      const { title, artist, duration, img, genres, published_at, po } = track;
      return {
        id,
        title: text(title),
        artist: text(artist),
        duration: Number(duration) || 0,
        img: full(text(img)),
        genres: texts(genres),
        published_at: text(published_at),
        place: Number(po) >= 1 ? Number(po) : 0,
      };
    }),
    albums: albums.map(asRecord).map(({ id, title, desc, cover, cover_url, track_ids, published_at }) => ({
      id: String(id ?? ''),
      title: text(title),
      desc: text(desc),
      cover: full(text(cover) || text(cover_url)),
      track_ids: texts(track_ids),
      published_at: text(published_at),
    })),
    menus: records(menus).map(({ id, label, main, sub }) => ({
      id: String(id ?? ''),
      label: text(label),
      genre: text(sub) || text(main),
    })),
    socials: records(Array.isArray(socials) ? socials : site['socials']).map(({ key, name, url }) => ({
      key: text(key),
      name: text(name),
      url: text(url),
    })),
  };
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');
const texts = (value: unknown) => (Array.isArray(value) ? value.filter((one) => typeof one === 'string') : []);
const records = (value: unknown) => (Array.isArray(value) ? value.map(asRecord) : []);
