// The title code: a song's genres, moods and languages in a few letters at the end of its name, as in
// "Midnight Rain(rb ns,ro lo,en)". The table says what the letters stand for. The artist site and the player share it, and
// each has a reader of its own: the site's knows what the site offers, the player's knows the table alone.

export interface TitleCodes {
  /** `main` is the main genre that the genre belongs to; a main genre's own key. */
  genres: Record<string, { key: string; main: string }>;
  moods: Record<string, { key: string }>;
  /** Song languages; `zx` is a song without words. */
  langs: Record<string, string>;
}
