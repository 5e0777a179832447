// The second artist of the demo, who shares a deployment with the first.
import type { DemoArtist } from './fill.ts';

/**
 * Data for fillSite, which uploads the songs in this order, so Slow Elevator comes last. With no
 * banner, words or albums given, it skips those requests. Each piece must match an id in the music
 * folder's pieces.json, and the genres and the menu's main use keys from GENRES.
 */
export const juno: DemoArtist = {
  name: 'Juno Ahn',
  country: 'KR',
  lang: 'en',
  description: 'Cello, tape loops and whatever the kitchen sounds like. Mostly without words, mostly before breakfast.',
  footer: 'Thank you for listening all the way.',
  art: 'art/covers',
  profile: 'p-sea',
  color: '#5aaa8e',
  socials: [{ key: 'bandcamp', url: 'https://junoahn.bandcamp.com' }],
  menus: [{ id: 'quiet', label: 'Quiet ones', main: 'ambient' }],
  songs: [
    { title: 'Kettle, Fourth Minute', piece: 'hanabi-1998', cover: 'smoke', genres: ['electronic'], langs: ['zxx'] },
    { title: 'Rosin', piece: 'harvest-slowly', cover: 'silk2', genres: ['neoclassical'], langs: ['zxx'] },
    { title: 'Everyone Still Asleep', piece: 'long-way-round', cover: 'moon2', genres: ['ambient'], langs: ['zxx'] },
    { title: 'Slow Elevator', piece: 'quicksilver', cover: 'contour2', genres: ['electronic'], langs: ['zxx'] },
  ],
  albums: [],
};
