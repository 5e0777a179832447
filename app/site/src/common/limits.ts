// What the site accepts: sizes, counts, and the forms of keys and codes.

export const LIMITS = {
  audioMaxBytes: 15 * 1024 * 1024,
  lyricsMaxBytes: 100 * 1024,
  promptMax: 3000,
  promptBatch: 200,
  footerMax: 200,
  durationMin: 30,
  durationMax: 900,
  albumMin: 1,
  albumMax: 35,
  /** An album that is switched to public holds at least this many songs; one that is public already stays so. */
  albumPubMin: 10,
  albumDescMax: 200,
  albumPubAheadDays: 366,
  maxPublicTracks: 1000,
  maxPublicAlbums: 1000,
  catalogMaxBytes: 512 * 1024,
  jsonBodyMaxBytes: 64 * 1024,
  maxArtists: 20,
  uploadBatch: 20,
} as const;

/** Accepted content types of audio uploads, and the type that is stored with the file. */
export const AUDIO_TYPES: Readonly<Record<string, string>> = {
  'audio/mpeg': 'audio/mpeg',
  'audio/mp3': 'audio/mpeg',
  'audio/mp4': 'audio/mp4',
  'audio/x-m4a': 'audio/mp4',
  'audio/m4a': 'audio/mp4',
};

/** Keys of tracks, albums and menus. */
export const RECORD_KEY = /^[a-z0-9_-]{1,64}$/;
export const GENRE_KEY = /^[a-z0-9_-]{1,32}$/;
export const SITE_LANG = /^[a-z]{2}(-[A-Za-z]{2,4})?$/;
export const ADSENSE_CLIENT = /^ca-pub-[0-9]{16}$/;
export const ADSENSE_SLOT = /^[0-9]{6,20}$/;

/** How many default pictures the service offers, while it cannot be asked. */
export const DEFAULT_IMAGES = 9963;

/** The length of a text in characters as its writer counts them. */
export function charLen(text: string): number {
  let length = 0;
  for (const _ of text) length++;
  return length;
}
