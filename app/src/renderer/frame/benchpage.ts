// Runs in the page's document in place of the program: indexes a catalog again whenever it is asked to.
import { html } from '../../../common/html.ts';
import { start } from './boot.ts';
import { index } from './catalog.ts';
import { view } from './registry.ts';
import { S } from './state.ts';

view('home', () => html``);
start();
Object.assign(globalThis, { indexAgain: () => index(S.snap!) });
