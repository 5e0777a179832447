// The document that every visitor page carries in its element `tvr-data`. The Worker writes it; the page's script, the
// search-engine pages and the desktop player read it. Only types live here, so that browser scripts can share them.

/** A text by language code. `en` is always there. */
export type Names = { en: string } & Record<string, string>;

export interface PageData {
  /** The renderer's version. */
  v: string;
  site: PageSite;
  /** Address of the games server, or empty. */
  games: string;
  gr: GameRanking | null;
  /** The service's page that adds a song; `&track=` and the song's id go behind it. Empty when there is none. */
  add: string;
  /** Where likes are sent to the service. */
  lka: LikeTarget | null;
  /** Whether the site itself counts likes, too. */
  lkl: boolean;
  /** The day before which every like is in the counts (YYYY-MM-DD), or empty. */
  lkd: string;
  menus: PageMenu[];
  socials: PageSocial[];
  /** Addresses of the two icon sprites: social networks, and the interface's own. */
  sprite: string;
  icons: string;
  albums: PageAlbum[];
  tracks: PageTrack[];
  /** Names of all genres that a song or a menu uses. */
  genres: Record<string, Names>;
  /** Labels of the extra fields that the songs use. */
  fields: Record<string, PageField>;
  /** Names of the AI tools by id; absent when no song names one. */
  aitools?: Record<string, string>;
}

export interface PageSite {
  name: string;
  artist_name: string;
  description: string;
  default_lang: string;
  guestbook: boolean;
  gb_mode: 'open' | 'members';
  likes: boolean;
  /** Version of the profile picture at `/p?v=`, or empty. */
  profile_v: string;
}

export interface GameRanking {
  /** Address of the ranking files, and when they were made. */
  r: string;
  rt: string;
  /** The service's web address. */
  w: string;
}

export interface LikeTarget {
  u: string;
  /** The site's id with the service. */
  s: string;
}

/** A menu shows the songs of one genre: of `sub`, or of `main` when that is empty. */
export interface PageMenu {
  id: string;
  /** The artist's own title; when empty, the genre's name stands there. */
  label: string;
  main: string;
  sub: string;
}

export interface PageSocial {
  key: string;
  name: string;
  /** Its symbol in the sprite of the social networks. */
  icon: string;
  url: string;
}

export interface PageAlbum {
  id: string;
  title: string;
  artist: string;
  has_cover: boolean;
  /** Address, or empty. */
  cover: string;
  track_ids: string[];
  published_at: string;
  desc?: string;
}

export interface PageTrack {
  id: string;
  title: string;
  artist: string;
  /** One to three keys, the main one first. */
  genres: string[];
  /** Whole seconds. */
  duration: number;
  /** When it was made, for the newest-first order; may be empty. */
  published_at: string;
  /** Address of the small picture. */
  img?: string;
  /** Version of the large picture at `/i/{id}?s=l&v=`. */
  il?: string;
  /** Version of the lyrics at `/l/{id}?v=`. */
  ly?: string;
  ext?: ExtValues;
  /** Place by popularity; 1 is played most. */
  po?: number;
  /** Public number of plays, and of likes. */
  pl?: number;
  lk?: number;
  /** The AI tool that it was made with. */
  at?: string;
  /** Listed with the service, where it can be added. */
  add?: 1;
}

/** Values of the extra fields by their key. */
export type ExtValues = Record<string, string | number | boolean | string[]>;

export interface PageField {
  type: string;
  label: Names;
  order: number;
  /** The options in use, for fields with a choice. */
  opts?: Record<string, Names>;
}
