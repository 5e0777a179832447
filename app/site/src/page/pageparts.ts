// What the visitor page takes from subjects of the site that are not in place yet, with what a site without them shows.
// Each entry goes when its module exists and the page imports it.
import type { Markup } from '../../../common/html.ts';
import type { Env } from '../common/env.ts';
import type { Database } from '../store/db.ts';

/** Numbers by song. */
export type Counts = Record<string, number>;

interface PageParts {
  /** Places by popularity, public numbers of plays and of likes, and the day that the likes reach to. */
  popularity(env: Env, db: Database): Promise<{ places: Counts; plays: Counts; likes: Counts; likesDay: string }>;
  /** Whether the site's own counts can be read back. */
  countsOn(env: Env): Promise<boolean>;
  /** The artist's own ads of one place, with the note that it is free where `note` is set. */
  promoSlot(promos: unknown[], slot: 'top' | 'left' | 'bottom', note?: boolean): Markup | undefined;
  /** The attribute that limits an ad to countries. */
  geoAttr(rule: unknown): Markup | undefined;
  skinIndexUrl(env: Env): string;
}

export const parts: PageParts = {
  popularity: async () => ({ places: {}, plays: {}, likes: {}, likesDay: '' }),
  countsOn: async () => false,
  promoSlot: () => undefined,
  geoAttr: () => undefined,
  skinIndexUrl: () => '',
};
