// The settings and the charts in the real program, with the service on this computer.
import { createHash } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { demoCatalog } from '../../../../local/service/demo.ts';
import { type Service, startService } from '../../../../local/service/index.ts';
import { type Player, startPlayer } from '../../../../shell/driver.ts';
import type { Bridge } from '../../bridge/table.ts';
import { newFolder } from '../../testing/program.ts';
import ja from '../texts/ja.json' with { type: 'json' };

declare const tvr: Bridge;

let service: Service;
let player: Player;
const folder = newFolder();

beforeAll(async () => {
  service = await startService({ catalog: (home) => demoCatalog(home, 6000) });
  // Published before the player starts, so that the minimum of 15 minutes is there from its first
  // contact. The test of the intervals relies on it.
  service.publish({ poll: { snap: 15 } });
  player = await startPlayer({
    dataDir: join(folder, 'data'),
    folders: { temp: folder },
    platform: 'win32',
    env: { TVR_BASE: service.url, TVR_UPD_TEST: '1' },
  });
  await player.page.waitFor('.tile');
});
// The player goes first, because it uses both the service and the folder.
afterAll(async () => {
  await player.kill();
  await service.close();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The function runs inside the page and cannot see variables of this file, so the selector is
 * handed over as an argument.
 */
const texts = (selector: string) =>
  player.page.evaluate(
    (one) => [...document.querySelectorAll<HTMLElement>(one)].map((element) => element.textContent),
    selector,
  );

test('the charts of the service can be opened', async () => {
  const { page } = player;
  await page.click('#menu [data-open=charts]');
  await page.waitFor('.chip .down');
  // The whole round happens within one call in the page, which saves a trip between test and
  // program for each chart.
  const { charts, without } = await page.evaluate(async () => {
    const index = await tvr.chartsIndex();
    const charts = index.ok
      ? index.list.filter(({ period, scope }) => period === 'daily' || (period !== 'rolling7' && !scope))
      : [];
    // A button made for the test takes the place of the real links. Its data attributes are
    // changed before each click, so one element can open all the charts.
    const link = document.createElement('button');
    document.body.append(link);
    const without: string[] = [];
    for (const { period, kind, scope } of charts) {
      // A genre chart carries its scope in `g`, the other kinds carry theirs in `sc`.
      const of = kind === 'genre' ? { k: '', sc: '', g: scope } : { k: kind, sc: scope, g: '' };
      Object.assign(link.dataset, { open: 'charts', pd: period, ...of });
      link.click();
      // Waits frame by frame until the status element has left the middle of the page; before
      // that, the rows would not yet belong to this chart.
      while (document.querySelector('#center [role=status]')) await new Promise(requestAnimationFrame);
      const marked = document.querySelector('.seg .on')?.textContent?.toLowerCase();
      // A chart counts as opened when it has a row of rank 1 and the marked period is the one
      // asked for. The others are collected by name, so a failure lists them all.
      if (!document.querySelector('.trow[data-rk="1"]') || marked !== period)
        without.push(`${period} ${kind} ${scope}`);
    }
    link.remove();
    return { charts: charts.length, without };
  });
  // If the index could not be had, the list would be empty and the next check would pass without
  // having opened a chart.
  expect(charts).toBeGreaterThan(50);
  expect(without).toEqual([]);
});

test('the service’s minimum, and another language', async () => {
  const { page } = player;
  await page.click('#btn-home');
  await page.click('.tile');
  // The raw stored texts are compared before and after the relaunch, because a change of language
  // must leave them untouched.
  const kept = () => page.evaluate(() => ['history', 'mypl'].map((key) => localStorage.getItem(`tvr.${key}`)));
  const before = await kept();
  await page.click('#menu [data-open=settings]');
  const intervals = await page.evaluate(() =>
    [...document.querySelectorAll<HTMLOptionElement>('[data-set=snapEvery] option')].map(
      ({ text, disabled, selected }) => text + (disabled ? ' disabled' : '') + (selected ? ' chosen' : ''),
    ),
  );
  // 15 is not among the usual steps: it is added because the service demands it, and it is chosen
  // because it is now the shortest allowed.
  expect(intervals).toEqual([
    'Every 10 min disabled',
    'Every 15 min chosen',
    ...[20, 30, 60, 120, 180].map((n) => `Every ${n} min`),
  ]);
  expect(await texts('.set p')).toContain("To protect the servers, it's at least every 15 minutes for now.");

  // Taken before the language changes, so that a quick restart cannot be missed.
  const restarted = player.restarted();
  // Setting a value from a script sends no event, so the change is announced by hand. It bubbles
  // to reach listeners further up in the page.
  await page.evaluate(() => {
    const select = document.querySelector<HTMLSelectElement>('[data-set=lang]')!;
    select.value = [...select.options].find(({ text }) => text === '日本語')!.value;
    select.dispatchEvent(new Event('change', { bubbles: true }));
  });
  await restarted;
  await page.waitFor('.tile');
  expect(await texts('#menu button')).toContain(ja['menu.charts']);
  expect(await kept()).toEqual(before);
});

test('a new version comes with the song list, and its installer is fetched and started', async () => {
  // The program still speaks Japanese from the test before, so elements are found by attribute and
  // class here, not by their text.
  const { page } = player;
  await page.click('#menu [data-open=settings]');
  // The five letters are repeated until 300,000 bytes are full. Size and hash are taken from this
  // same buffer, so what is published matches what is served.
  const content = Buffer.alloc(300_000, 'setup');
  const sha256 = createHash('sha256').update(content).digest('hex');
  service.answer('/files/setup.exe', { body: content });
  service.publish({ app: { win: { v: '9.1', url: `${service.url}/files/setup.exe`, size: content.length, sha256 } } });
  // The refresh brings the news of version 9.1 along with the song list; the click after it waits
  // for the offer to appear.
  await page.click('[data-act=snap-now]');
  await page.click('.upd .primary');
  await page.waitFor(() => document.querySelector<HTMLButtonElement>('.upd.running .plain')?.disabled);
  // The temp folder given at the start is where the installer lands, and its name carries the
  // published version. Comparing all bytes shows that the download is complete.
  expect(readFileSync(join(folder, 'Tavrin-update/Tavrin-Setup-9.1.exe'))).toEqual(content);
});
