// Reads file names with what the site offers, and says what came of it in the artist's words.
import type { TitleCodes } from '../../../../../../common/title-codes.ts';
import { labelOf } from '../../../shared/texts.ts';
import { gName, langLabel, titleCodes } from '../../lists.ts';
import { moodField, S } from '../../state.ts';
import type { Tag, TagContext } from './titletag.ts';

const USUAL_MOODS = 5;

let codes: TitleCodes | null = null;

/** Has the table of title codes ready, if it can be had. */
export async function loadCodes(): Promise<void> {
  codes ??= (await titleCodes()) as TitleCodes | null;
}

export function tagCx(): TagContext {
  const field = moodField();
  return {
    genres: S.gIdx ?? {},
    moods: field?.options ?? [],
    moodMax: field?.max_select ?? USUAL_MOODS,
    langs: S.songLangs.map(({ code }) => code),
    codes,
  };
}

/** "Pop · Dream pop / Sad / English"; empty when the name said nothing. */
export function understood({ genres, moods, langs }: Omit<Tag, 'title'>): string {
  const options = moodField()?.options ?? [];
  const moodName = (key: string) => labelOf(options.find((one) => one.key === key)?.label, key);
  const parts = [genres.map(gName), moods.map(moodName), langs.map(langLabel)];
  return parts
    .map((names) => names.join(' · '))
    .filter(Boolean)
    .join(' / ');
}
