// Reads file names with what the site offers, and says what came of it in the artist's words.
import type { TitleCodes } from '../../../../../../common/title-codes.ts';
import { gName, langLabel, moodMax, moodName, titleCodes } from '../../lists.ts';
import { moodField, S } from '../../state.ts';
import type { Tag, TagContext } from './titletag.ts';

let codes: TitleCodes | null = null;

/** Has the table of title codes ready, if it can be had. */
export async function loadCodes(): Promise<void> {
  codes ??= (await titleCodes()) as TitleCodes | null;
}

export function tagCx(): TagContext {
  return {
    genres: S.gIdx ?? {},
    moods: moodField()?.options ?? [],
    moodMax: moodMax(),
    langs: S.songLangs.map(({ code }) => code),
    codes,
  };
}

/** "Pop · Dream pop / Sad / English"; empty when the name said nothing. */
export function understood({ genres, moods, langs }: Omit<Tag, 'title'>): string {
  const parts = [genres.map(gName), moods.map(moodName), langs.map(langLabel)];
  return parts
    .map((names) => names.join(' · '))
    .filter(Boolean)
    .join(' / ');
}
