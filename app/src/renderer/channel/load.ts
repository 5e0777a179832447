// The member's own channels as their sites show them. Songs that the catalog has, too, are the catalog's here; the others
// play from the site and stay unknown to the service.

import type { ArtistChannel } from '../../account/bridge.ts';
import type { ChannelPage, ChannelTrack } from '../../channel/bridge.ts';
import { myArtists } from '../account/member.ts';
import { gl } from '../frame/catalog.ts';
import { current, render } from '../frame/nav.ts';
import { atIndex } from '../frame/registry.ts';
import { S, type TrackId, tvr } from '../frame/state.ts';
import { siteOfChannel } from '../side/panel.ts';

export type Channel = {
  /** Newest first, and by popularity. */
  ids: TrackId[];
  pop: TrackId[];
  albums: { id: string; t: string; d: string; i: string; tr: TrackId[] }[];
  /** `g` is the genre whose songs the menu shows. */
  menus: { id: string; label: string; g: string }[];
  name: string;
  artist: string;
  desc: string;
  profile: string;
  socials: { key: string; name: string; url: string }[];
};
type Entry = { loading: true } | { err: string } | Channel;

/** By channel number. */
const CH = new Map<number, Entry>();

export const myArtist = (id: number) => myArtists().find((channel) => Number(channel.id) === id);

export const entryOf = (id: number) => CH.get(id);

export function channelOf(id: number): Channel | undefined {
  const entry = CH.get(id);
  return entry && 'ids' in entry ? entry : undefined;
}

/** `force` asks the site itself, also when it was asked a moment ago. */
export async function chLoad(id: number, force = false): Promise<void> {
  const known = CH.get(id);
  const channel = myArtist(id);
  if (!channel || (known && 'loading' in known)) return;
  CH.set(id, { loading: true });
  const answer = await tvr.channelPage(channel.url, force).catch(() => ({ ok: false as const, error: 'fail' }));
  CH.set(id, answer.ok ? chIndex(id, answer) : { err: answer.error });
  const { name, id: shown } = current();
  if (name === 'chan' && shown === id) render();
}

function chIndex(id: number, { base, data, profile }: ChannelPage): Channel {
  const channel = myArtist(id);
  const listed = inCatalog(channel);
  const ids = new Map<string, TrackId>();
  for (const track of data.tracks) {
    const own = `C:${id}:${track.id}`;
    const known = listed.get(track.id);
    ids.set(track.id, known ?? own);
    if (known === undefined) S.tr.set(own, songOf(own, id, track, data.artist, base));
  }
  const idsOf = (tracks: readonly { id: string }[]) => tracks.map((track) => ids.get(track.id)!);
  const all = idsOf([...data.tracks].sort(newestFirst));
  const played = data.tracks.filter(({ place }) => place > 0).sort((a, b) => a.place - b.place);
  return {
    ids: all,
    pop: played.length ? idsOf(played) : all,
    albums: [...data.albums].sort(newestFirst).flatMap(({ id, title, desc, cover, track_ids }) => {
      const tr = track_ids.flatMap((key) => ids.get(key) ?? []);
      return tr.length ? [{ id, t: title, d: desc, i: cover, tr }] : [];
    }),
    menus: data.menus.map(({ id, label, genre }) => ({ id, label: label || gl(genre), g: genre })),
    name: data.name || channel?.title || '',
    artist: data.artist,
    desc: data.description,
    profile,
    socials: data.socials,
  };
}

/** The catalog's numbers of the site's songs, by the site's own keys. */
function inCatalog(channel: ArtistChannel | undefined): Map<string, number> {
  const bare = (address: string) => address.replace(/\/+$/, '');
  const url = bare(channel?.url ?? '');
  const site = siteOfChannel(channel) ?? [...S.site.values()].find(({ u }) => u && bare(u) === url);
  const found = new Map<string, number>();
  for (const { id, u } of S.bySite.get(site?.id ?? 0) ?? []) {
    const key = /\/a\/([^/?#]+)$/.exec(u)?.[1];
    if (key) found.set(decode(key), id);
  }
  return found;
}

function decode(key: string): string {
  try {
    return decodeURIComponent(key);
  } catch {
    return key;
  }
}

function songOf(id: string, ch: number, track: ChannelTrack, artist: string, base: string) {
  const { title, duration, img, genres, published_at } = track;
  return {
    id,
    ch,
    t: title,
    a: track.artist || artist,
    d: duration,
    u: new URL(`a/${encodeURIComponent(track.id)}`, base).href,
    i: img,
    il: img,
    g: genres,
    f: Math.floor(Date.parse(published_at) / 1000) || 0,
  };
}

/** ISO times are in order as texts; what has none comes last. */
function newestFirst(a: { published_at: string }, b: { published_at: string }): number {
  return a.published_at < b.published_at ? 1 : a.published_at > b.published_at ? -1 : 0;
}

// The songs go with the catalog, and are matched anew against the next one.
atIndex(() => CH.clear());
