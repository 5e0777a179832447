// No site, song or album may go by the name of a world-famous musician.
import { fail } from '../common/answers.ts';
import type { Site } from '../store/db-types.ts';
import packed from './famous-names.txt';
import { vArtist } from './lists.ts';
import { check } from './nametable.ts';

/** The first of the names that is famous, or contains a famous one. */
export function famous(names: readonly unknown[]): string | undefined {
  return names.find((name): name is string => typeof name === 'string' && check(name, packed) !== undefined);
}

/** The artist of a song or an album. One that stands there already is not judged again. */
export function vNewArtist(value: unknown, site: Pick<Site, 'name'>, before: string | null = null): string | null {
  const artist = vArtist(value, site);
  if (artist !== before) noFamous([artist], 'artist');
  return artist;
}

/** Refuses new names that belong to somebody else. `field` is what the request calls them. */
export function noFamous(names: readonly unknown[], field: string): void {
  if (famous(names) !== undefined) fail(422, 'err.name.famous', { field });
}
