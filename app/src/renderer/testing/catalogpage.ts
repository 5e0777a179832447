// The whole program with a view that shows any table of songs, for the tests of the catalog's screens. They reach the
// page's state and the pieces of markup through `catalog`.
import '../app.ts';
import { html } from '../../../common/html.ts';
import { go } from '../frame/nav.ts';
import { view } from '../frame/registry.ts';
import { S, type TrackId } from '../frame/state.ts';
import * as cards from '../views/cards.ts';

const catalog = { S, go, cards };
export type CatalogPage = typeof catalog;
Object.assign(globalThis, { catalog });

view<{ ids: TrackId[]; opt: cards.RowOptions }>(
  'charts',
  ({ ids, opt }) => html`<h1>Songs</h1>${cards.trackRows(ids, opt)}`,
);
