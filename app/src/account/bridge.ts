// What the page asks and hears about the member who is signed in.
import { type Answer, event, request } from '../bridge/kinds.ts';
import { PLAYLISTS } from '../playlists/bridge.ts';

/**
 * Of these fields channelOf checks the number and the texts title, artist, url and admin; status,
 * handle and public_id pass through as the service sent them.
 */
export type ArtistChannel = {
  id: number;
  title: string;
  artist: string;
  url: string;
  /** Address of the channel's own admin page. */
  admin: string;
  status: string;
  handle?: string;
  public_id?: string;
};

/**
 * Built by accountOf, where a missing text becomes '' and a missing list []. pubMember takes the
 * csrf token out first.
 */
export type Member = {
  name: string;
  initial: string;
  hue: number;
  email: string;
  avatar: string;
  handle: string;
  page_url: string;
  game_rank: boolean;
  verified: boolean;
  likes: number[];
  playlists: { id: number; title: string; [field: string]: unknown }[];
  /**
   * Null when the service sends no channels; an unusable list gives empty artists instead.
   */
  channels: { artists: ArtistChannel[] } | null;
};

/**
 * With `offline`, `member` is the last one known, not a fresh answer.
 */
export type MemberAnswer = { member: Member | null; offline?: boolean; busy?: boolean; cancelled?: boolean };

export const ACCOUNT = {
  account: {
    me: request<() => MemberAnswer>(),
    login: request<(lang: string) => MemberAnswer>(),
    logout: request<() => MemberAnswer>(),
    openWeb: request<(url: string, lang?: string) => boolean>(),
    adminPass: request<(siteId: number, keep?: boolean) => Answer>(),
    onChange: event<Member | null>(),
    onBrowser: event<true>(),
    ...PLAYLISTS,
  },
};
