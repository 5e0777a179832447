// From files to songs: what the names say, and the pictures and lyrics that lie beside the audio under the same name.
import { type AdminState, S } from '../../state.ts';
import { type Tag, type TagContext, tagRead } from './titletag.ts';

export interface NewSong extends Tag {
  file: File;
  picture?: File;
  lyrics?: File;
}

const AUDIO = /\.(wave?|mp3)$/i;
const PICTURE = /\.(jpe?g|png|webp)$/i;
const LYRICS = /\.(srt|lrc)$/i;
/** Songs of one drop. */
export const AUDIO_MAX = 50;
const TITLE_MAX = 100;

export function isAudio({ name }: File): boolean {
  return AUDIO.test(name);
}

/** What of a drop is of use: so many audio files, and all pictures and lyrics. */
export function usable(files: File[]): File[] {
  const audio = files.filter(isAudio).slice(0, AUDIO_MAX);
  return [...audio, ...files.filter(({ name }) => PICTURE.test(name) || LYRICS.test(name))];
}

export function songsOf(files: File[], cx: TagContext): NewSong[] {
  const beside = (song: File, kind: RegExp) =>
    files.find(({ name }) => kind.test(name) && baseOf(name) === baseOf(song.name));
  return files.filter(isAudio).map((file) => ({
    file,
    ...readName(file.name, cx),
    picture: beside(file, PICTURE),
    lyrics: beside(file, LYRICS),
  }));
}

function readName(name: string, cx: TagContext): Tag {
  const tag = tagRead(name, cx);
  const title = (tag.title || withoutEnding(name)).trim() || name;
  return { ...tag, title: [...title].slice(0, TITLE_MAX).join('') };
}

function baseOf(name: string): string {
  return withoutEnding(name).toLowerCase();
}

function withoutEnding(name: string): string {
  return name.replace(/\.[^.]*$/, '');
}

/** The main genre to propose: what most songs of the site have. */
export function usualGenre(state: AdminState | null = S.state): string {
  const counts = new Map<string, number>();
  for (const { genres } of state?.tracks ?? []) {
    if (genres[0]) counts.set(genres[0], (counts.get(genres[0]) ?? 0) + 1);
  }
  const [most] = [...counts].sort((a, b) => b[1] - a[1]);
  return most?.[0] ?? S.mains[0] ?? 'pop';
}
