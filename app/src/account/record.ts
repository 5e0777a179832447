// The member's record as the service sends it, read into the form that the program works with.
import { asRecord } from '../base/files.ts';
import { BASE } from '../base/http.ts';
import type { ArtistChannel, Member } from './bridge.ts';

type Numbered = { id: number; title: string; [field: string]: unknown };

/** The form token stays in this process. */
export type Account = Member & { csrf: string };

export function accountOf(value: unknown): Account {
  const raw = asRecord(value);
  const page = text(raw.page_url);
  return {
    name: text(raw.name),
    initial: text(raw.initial),
    hue: Number(raw.hue) || 0,
    email: text(raw.email),
    avatar: text(raw.avatar),
    handle: text(raw.handle),
    page_url: /^\/(?!\/)/.test(page) ? BASE + page : page,
    game_rank: !!raw.game_rank,
    verified: !!raw.verified,
    likes: list(raw.likes).filter((id) => typeof id === 'number'),
    playlists: records(raw.playlists),
    channels: raw.channels ? { artists: records(asRecord(raw.channels).artists).map(channelOf) } : null,
    csrf: text(raw.csrf),
  };
}

function channelOf(raw: Numbered): ArtistChannel {
  const { artist, url, admin } = raw;
  return { ...raw, artist: text(artist), url: text(url), admin: text(admin) } as ArtistChannel;
}

const text = (value: unknown) => (typeof value === 'string' ? value : '');
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** The records that have a number, with whatever else the service says of them. */
const records = (value: unknown): Numbered[] =>
  list(value)
    .map(asRecord)
    .flatMap((raw) => (typeof raw.id === 'number' ? [{ ...raw, id: raw.id, title: text(raw.title) }] : []));
