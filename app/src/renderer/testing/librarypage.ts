// The whole program with its state in reach, and with a view where the music of this computer will be shown.
import '../app.ts';
import { html } from '../../../common/html.ts';
import { go } from '../frame/nav.ts';
import { view } from '../frame/registry.ts';
import { S } from '../frame/state.ts';

const library = { S, go };
export type LibraryPage = typeof library;
Object.assign(globalThis, { library });

view('mymusic', () => html`<h1>My Music</h1>`);
