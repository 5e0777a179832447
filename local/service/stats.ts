// What is known about how often songs are heard and liked: for the charts, and for the artists themselves.
import type { SiteRecord, State } from './state.ts';
import type { World } from './world.ts';

/** Reported and counted plays by track. */
export type Plays = Map<number, [reported: number, counted: number]>;

const DAY = 86_400_000;

/**
 * Adds one play to the day and track. The first number grows with each call, the second only when
 * the play counted: [4, 3] becomes [5, 3] for a play that didn't. So the second never passes the
 * first. Only the state in memory changes; keeping it takes a save of the store.
 */
export function notePlay(state: State, track: number, at: number, counted: boolean): void {
  const plays = (state.plays[dayOf(at)] ??= {});
  const [all, valid] = plays[track] ?? [0, 0];
  plays[track] = [all + 1, valid + (counted ? 1 : 0)];
}

/** The plays of this day and all later ones. */
export function playsSince(state: State, day: string): Plays {
  const sum: Plays = new Map();
  for (const [when, plays] of Object.entries(state.plays)) {
    // Days written as YYYY-MM-DD sort as text in the order of time, so comparing strings is
    // enough.
    if (when < day) continue;
    for (const [track, [all, valid]] of Object.entries(plays)) {
      // Object keys come back as strings; the map needs numbers, or a lookup by catalog number
      // would find nothing.
      const [before, validBefore] = sum.get(Number(track)) ?? [0, 0];
      sum.set(Number(track), [before + all, validBefore + valid]);
    }
  }
  return sum;
}

/**
 * A song liked by a member and on a device counts twice, since the two lists aren't matched
 * against each other.
 */
export function likesOf(state: State): Map<number, number> {
  const count = new Map<number, number>();
  for (const ids of [...state.members.map((member) => member.likes), ...Object.values(state.deviceLikes)])
    for (const id of ids) count.set(id, (count.get(id) ?? 0) + 1);
  return count;
}

/** What an artist learns about the own songs. */
export function siteStats(world: World, site: SiteRecord, days: number) {
  const { state } = world;
  const songs = Object.entries(site.tracks);
  // Today and the six days before it make seven.
  const week = playsSince(state, dayOf(Date.now() - 6 * DAY));
  const likes = likesOf(state);
  const places = new Map(world.published.snapshot().tracks.map((track) => [track.id, track.r]));
  const first = dayOf(Date.now() - (days - 1) * DAY);
  return {
    schema: 'site-stats-1',
    generated: dayOf(Date.now()),
    days: Object.entries(state.plays)
      .filter(([day]) => day >= first)
      .sort(([a], [b]) => a.localeCompare(b))
      .map(([day, plays]) => {
        // A song without plays on that day adds 0; a day without any plays has no entry at all.
        const sum = (which: 0 | 1) => songs.reduce((total, [, id]) => total + (plays[id]?.[which] ?? 0), 0);
        return { d: day, plays: sum(0), valid: sum(1), likes: 0, adds: 0 };
      }),
    tracks: songs.map(([key, id]) => ({
      id: key,
      plays7: week.get(id)?.[0] ?? 0,
      valid7: week.get(id)?.[1] ?? 0,
      chart_rank: places.get(id) ?? null,
      chart_rank_prev: null,
      genre_rank: null,
      likes: likes.get(id) ?? 0,
    })),
    countries: [],
  };
}

/**
 * The day is that of UTC, whatever the computer's time zone.
 */
function dayOf(at: number): string {
  return new Date(at).toISOString().slice(0, 10);
}
