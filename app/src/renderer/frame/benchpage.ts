// Runs in the page's document in place of the program: indexes the catalog again and again, and tells how long it took.
import { html } from '../../../common/html.ts';
import { start } from './boot.ts';
import { index } from './catalog.ts';
import { view } from './registry.ts';
import { tvr } from './state.ts';

const TIMES = 5;

async function measure(): Promise<number[]> {
  const { data } = await tvr.snapshot();
  return Array.from({ length: TIMES }, () => {
    const start = performance.now();
    index(data!);
    return performance.now() - start;
  });
}

view('home', () => html``);
start();
Object.assign(globalThis, { measure });
