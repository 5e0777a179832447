/*
 * Opens the renderer in a page with a made catalog and a fixed clock, and checks which rows home
 * shows and when they change. Each test reads the rows as a map from heading to card ids, acts on
 * the page, then reads and compares them again. What has to outlast a reload is looked up in the
 * page's localStorage. The tests run concurrently, so each opens and closes its own page and
 * shares only the catalog.
 */
import { expect, test } from 'vitest';
import { demoCatalog, type OpenPage, openPage } from '../testing/harness.ts';

const NOW = '2026-03-14T21:04:00Z';
const snapshot = demoCatalog(900, NOW);
/**
 * The first id is the latest play and each further one lies an hour earlier: three ids give 21:04,
 * 20:04 and 19:04.
 */
const heard = (ids: (number | string)[]) =>
  ids.map((id, i) => ({ id, at: Date.parse(NOW) - i * 3_600_000, ctx: '', sec: 31 }));

/** The rows on screen: heading to the ids of its cards. */
const rows = ({ page }: OpenPage) =>
  page.$$eval('#center section', (sections) =>
    Object.fromEntries(
      sections.map((section) => [
        section.querySelector('h2')!.textContent,
        [...section.querySelectorAll<HTMLElement>('.card, .feat, [data-qid]')].map(
          (card) => card.dataset['qid'] ?? card.dataset['id']!,
        ),
      ]),
    ),
  );
/**
 * The callback runs inside the page and can't see this scope, so the key goes in as an argument. A
 * key that was never stored gives null.
 */
const stored = ({ page }: OpenPage, key: string) =>
  page.evaluate((name) => JSON.parse(localStorage.getItem(`tvr.${name}`) ?? 'null'), key);

test.concurrent('a new listener sees what is popular; a listener sees what was played', async () => {
  // The history isn't empty, but its one id resolves to no song, so home has to fall back to the
  // popular ones.
  const fresh = await openPage({ snapshot, now: NOW, store: { history: heard([999_999]) } });
  const first = await rows(fresh);
  expect(Object.keys(first)).toEqual([
    'Popular now',
    'New releases',
    'Albums for you',
    'New artists',
    'Playlists for you',
    'Artists you may like',
    'You might have missed',
    'Popular artists',
    'Featured playlists',
  ]);
  expect(first['Popular now']).toHaveLength(16);
  expect(first['Featured playlists']).toEqual(first['Playlists for you']!.slice(0, 3));
  await fresh.close();

  const album = snapshot.albums[2]!;
  const history = heard([album.tr[1]!, album.tr[0]!, album.tr[1]!, 999_999]);
  const player = await openPage({ snapshot, now: NOW, store: { history } });
  const { 'Recently played': recent, 'Jump back in': back } = await rows(player);
  // Four plays leave two tiles: the repeated song keeps its first place and the unknown id drops
  // out. Both songs share an album, hence the single card below.
  expect(recent).toEqual([album.tr[1], album.tr[0]].map(String));
  expect(back).toEqual([String(album.id)]);
  expect(await player.page.textContent('#center h1')).toBe('Good evening');
  await player.close();
});

test.concurrent('every opening has its own new releases, and back brings the old ones again', async () => {
  const player = await openPage({ snapshot, now: NOW });
  const first = await rows(player);
  await player.page.click('#btn-home');
  const second = await rows(player);
  expect(second['New releases']).not.toEqual(first['New releases']);
  expect(second['Albums for you']).toEqual(first['Albums for you']);

  // Only the two openings count as shown, however often they are drawn again.
  await player.page.click('#btn-back');
  await player.push('onSnapshot', { ...snapshot, hash: 'again' });
  expect(await rows(player)).toEqual(first);
  const seen = (await stored(player, 'newSeen')) as Record<string, number[]>;
  const shown = [...first['New releases']!, ...second['New releases']!];
  expect(Object.values(seen).flat()).toHaveLength(shown.length);
  await player.close();
});

test.concurrent('the second start of a day changes the daily rows, the third does not', async () => {
  const player = await openPage({ snapshot, now: NOW });
  const starts = [await rows(player)];
  for (let i = 0; i < 2; i++) {
    await player.page.reload();
    // The featured cards come last in the view, so once one exists the rows above it can be read.
    await player.page.waitForSelector('#center .feat');
    starts.push(await rows(player));
  }
  const [first, second, third] = starts.map((row) => row['Popular artists']);
  expect(second).not.toEqual(first);
  expect(third).toEqual(second);
  await player.close();
});

test.concurrent('a start shows home before the catalog is read, and does then what was pressed', async () => {
  let arrive = () => {};
  let isLate = false;
  const player = await openPage({
    snapshot,
    bridge: {
      async snapshot() {
        if (isLate) await new Promise<void>((resolve) => (arrive = resolve));
        return { data: snapshot as never, fresh: false };
      },
    },
  });
  const { page } = player;
  // The reload can only show home early if the first start has already stored its view for the
  // next one.
  await page.waitForFunction(() => localStorage.getItem('tvr.ahead'));
  isLate = true;
  await page.reload();
  await page.waitForSelector('#center .feat');
  const early = await rows(player);
  await page.click('.tile >> nth=1');
  expect(await page.textContent('#np-title')).toBe('');
  arrive();
  // An empty title counts as false, so this waits until the held press has taken effect.
  await page.waitForFunction(() => document.getElementById('np-title')!.textContent);
  expect(await rows(player)).toEqual(early);
  expect(await page.textContent('#np-title')).toBe(await page.textContent('.tile >> nth=1 >> b'));
  await player.close();
});
