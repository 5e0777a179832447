// The one audio element of the page, and what its songs are called towards it.

import { img } from '../frame/catalog.ts';
import type { Song } from '../frame/state.ts';

/** There is one as soon as there is a page; modules that only calculate are loaded without. */
export const audio = globalThis.document?.getElementById('audio') as HTMLAudioElement;

/** True once its site has been given up. The element itself would wait for an answer for ever. */
let givenUp = false;

export function giveUp(): void {
  givenUp = true;
}

/** Makes the element hold a song from its beginning. */
export function hold(song: Song): void {
  givenUp = false;
  audio.src = img(song.u);
}

/** Starts or goes on. A song that broke off is asked for again and goes on where it was. */
export function start(): void {
  if (audio.error || givenUp) {
    const at = audio.error?.code === MediaError.MEDIA_ERR_DECODE ? 0 : audio.currentTime;
    givenUp = false;
    audio.load();
    if (at > 0) audio.currentTime = at;
  }
  // A refused start shows on the play button.
  audio.play().catch(() => {});
}
