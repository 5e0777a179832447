// The whole program with a plain table of songs and the line about waiting plays, for the tests of playing. They reach
// its state through `player`.
import '../app.ts';
import { html } from '../../../common/html.ts';
import { go } from '../frame/nav.ts';
import { view } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import { levels, Viz } from '../play/visualiser.ts';
import { trackRows } from '../views/cards.ts';

const player = { S, Viz, levels, go };
export type Player = typeof player;
Object.assign(globalThis, { player });

view<{ ids: TrackId[]; ctx: string; noArt?: boolean }>(
  'songs',
  ({ ids, ctx, noArt = false }) =>
    html`<h1>Songs</h1>${trackRows(ids, { ctx, noArt })}<p id="send-st"></p><button id="b-send" data-act="send-now">Send</button>`,
);
