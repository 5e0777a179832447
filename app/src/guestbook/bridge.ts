// What the page asks about the guestbooks of artists. Passes stay in the main process: the page only learns whose they are.
import { type Answer, request } from '../bridge/kinds.ts';

/** A secret message of somebody else comes without its text. */
export type GbPost = {
  id: string;
  at: string;
  secret: boolean;
  text: string;
  /** Name of the writer. */
  n: string;
  /** Written by a member of the service; only members have a picture. */
  mv: boolean;
  a: string;
  /** Address of the writer's own page. */
  c: string;
  /** Written as an artist. */
  ar: boolean;
  mine: boolean;
  edited_at: string;
  reply?: { text: string; at: string };
};

export type GbList = {
  page: number;
  pages: number;
  total: number;
  /** Whether the site knows passes, and whether members can change their messages there. */
  pass_ok: boolean;
  gb_edit: boolean;
  mode: 'members' | 'open';
  posts: GbPost[];
};

export type GbArtist = { site_id: string; name: string; avatar: string; url: string };

/** As whom the member writes. */
export type GbIdentity = { verified: boolean; artists: GbArtist[] } & (
  | { has: false }
  | { has: true; expired: boolean; exp: number; n: string; a: string; c: string }
);

/** More than any message has. Whether it fits is said later, in characters as people count them. */
const CUT = 2000;
const cut = (text: unknown) => String(text).slice(0, CUT);

export const GUESTBOOK = {
  gb: {
    me: request<() => GbIdentity>(),
    list: request<(site: string, page: number, force?: boolean) => Answer<GbList>>((site, page, force) => [
      String(site),
      page,
      !!force,
    ]),
    /** `artist` is the member's artist site that signs the message. */
    post: request<(site: string, text: string, secret: boolean, artist?: string) => Answer<{ post?: GbPost }>>(
      (site, text, secret, artist) => [String(site), cut(text), !!secret, artist],
    ),
    artist: request<(site: string) => Answer<GbArtist>>((site) => [String(site)]),
    verifyEmail: request<() => Answer<{ sent: boolean; verified: boolean }>>(),
    edit: request<(site: string, id: string, text: string) => Answer<{ post?: GbPost }>>((site, id, text) => [
      String(site),
      String(id),
      cut(text),
    ]),
    remove: request<(site: string, id: string) => Answer<{ deleted: string; gone?: true }>>((site, id) => [
      String(site),
      String(id),
    ]),
  },
};
