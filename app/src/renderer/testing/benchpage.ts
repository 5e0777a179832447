// Runs in the page's document in place of the program: indexes a catalog again whenever it is asked to.
import { html } from '../../../common/html.ts';
import { start } from '../frame/boot.ts';
import { index } from '../frame/catalog.ts';
import { view } from '../frame/registry.ts';
import { S } from '../frame/state.ts';

view('home', () => html``);
start();
Object.assign(globalThis, { indexAgain: () => index(S.snap!) });
