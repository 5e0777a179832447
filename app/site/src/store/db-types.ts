// The settings of a site as the database holds them: written by the Worker, read by the admin screen.

export interface Site {
  name: string;
  artist_name: string;
  default_lang: string;
  description: string;
  artists: string[];
  country?: string;
  footer?: string;
  guestbook?: boolean;
  gb_mode?: 'members';
  ads?: Record<string, unknown>;
  promos?: Record<string, unknown>[];
  app_promos?: Record<string, unknown>[];
  socials?: SocialLink[];
  ext?: Record<string, unknown>;
  local?: Record<string, unknown>;
  profile_color?: string;
  profile_v?: string;
  banner?: { v: string; w: number; h: number };
  plays_pub?: true;
  promo_note_off?: true;
  likes_off?: true;
  add_off?: true;
  games_off?: true;
  search_off?: true;
  gsv?: string;
  terms_ack?: string;
  /** What the move to two levels of visibility made private, until the artist has seen it. */
  vis2_moved?: { tracks: number; albums: number; at: string };
}

export interface SocialLink {
  key: string;
  url: string;
}
