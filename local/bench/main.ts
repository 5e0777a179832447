// `npm run bench`: what is fast and what isn't, as a table. Words after `--` pick rows by their group.
import { measureSites } from '../../app/site/src/multi/multi.bench.ts';
import { measurePages } from '../../app/site/src/page/page.bench.ts';
import { measureIndex, measureUpdate } from '../../app/src/renderer/frame/bench.ts';
import { measureHome } from '../../app/src/renderer/intro/bench.ts';
import { measureLibrary } from '../../app/src/renderer/library/bench.ts';
import { measureLists, measureSearch } from '../../app/src/renderer/views/bench.ts';
import { measureSite } from '../site/bench.ts';
import { closeBrowser } from '../tabs.ts';
import type { Row } from './measure.ts';
import { measurePhone } from './phone.ts';
import { measureStart } from './start.ts';

const SIZES = [20_000, 200_000];
/**
 * The keys are the words to give after `--`, and their order is the order of the rows. The values
 * are functions, so a group that isn't wanted costs nothing.
 */
const GROUPS: Record<string, () => Promise<Row[]>> = {
  start: () => forAll(measureStart),
  index: () => forAll(measureIndex),
  update: () => forAll(measureUpdate),
  home: () => forAll(measureHome),
  search: () => forAll(measureSearch),
  library: () => forAll(measureLibrary),
  lists: measureLists,
  site: measureSite,
  pages: measurePages,
  phone: measurePhone,
  sites: measureSites,
};

const wanted = process.argv.slice(2);
for (const [name, measure] of Object.entries(GROUPS)) {
  // Without words every group runs; a word that names no group selects nothing.
  if (wanted.length && !wanted.includes(name)) continue;
  for (const { what, value, limit, unit } of await measure()) {
    // Small values keep two decimals: 3.14159 prints as 3.14, while 12.6 prints as 13.
    const number = value.toLocaleString('en', { maximumFractionDigits: value < 10 ? 2 : 0 });
    // A value equal to its limit still passes.
    const over = value > limit ? '   over' : '';
    console.log(`${what.padEnd(58)}${number.padStart(8)} ${unit}, of ${limit}${over}`);
  }
}
await closeBrowser();

async function forAll(measure: (tracks: number) => Promise<Row[]>): Promise<Row[]> {
  const rows: Row[] = [];
  // One size after the other, since runs side by side would take processor time from each other.
  // Rows for 20,000 tracks come before those for 200,000.
  for (const tracks of SIZES) rows.push(...(await measure(tracks)));
  return rows;
}
