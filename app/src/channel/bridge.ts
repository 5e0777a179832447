// What the page asks about the member's own artist channels: their content, and their admin side.
import { type Answer, event, type Failure, request } from '../bridge/kinds.ts';

/** What a site's visitor page says about itself. All pictures have their full addresses, or an empty text. */
export type ChannelData = {
  name: string;
  artist: string;
  description: string;
  tracks: ChannelTrack[];
  albums: ChannelAlbum[];
  /** `label` may be empty; `genre` is the one whose songs the menu shows. */
  menus: { id: string; label: string; genre: string }[];
  socials: { key: string; name: string; url: string }[];
};
export type ChannelTrack = {
  /** The site's own key. */
  id: string;
  title: string;
  artist: string;
  /** Seconds. */
  duration: number;
  img: string;
  genres: string[];
  /** ISO time, or empty. */
  published_at: string;
  /** Place by popularity, 1 first; 0 without plays. */
  place: number;
};
export type ChannelAlbum = {
  id: string;
  title: string;
  desc: string;
  cover: string;
  track_ids: string[];
  published_at: string;
};
/** `base` is the site's address with a slash at its end. */
export type ChannelPage = { base: string; data: ChannelData; profile: string };

/** The site's own answer, with the address that it came from. */
export type AdminAnswer = Answer<{ _base: string; [field: string]: unknown }> | (Failure & { last?: unknown });

export const CHANNEL = {
  channelPage: request<(url: string, force?: boolean) => Answer<ChannelPage>>(),
  chAdmin: request<(channel: number, method: string, path: string, body?: unknown) => AdminAnswer>(),
  chAdminOpen: request<(channel: number, tab?: string, options?: { lang?: string; title?: string }) => Answer>(),
  onChAdminClosed: event<{ id: number }>(),
};
