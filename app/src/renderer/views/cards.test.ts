/*
 * Checks the markup for songs, albums, playlists and artists in a browser page: the table in its
 * variants, presses and keys on rows and cards, covers, and descriptions that are cut. A test
 * opens a small catalog, goes to a view and reads back texts, attributes and the play queue. Some
 * helpers are called directly through `catalog.cards`, because their markup says enough without a
 * screen. The last two tests walk through many views with hostile texts and with records that are
 * nearly empty.
 */
import { expect, test } from 'vitest';
import { type CatalogStage, openCatalog, small } from '../testing/catalog.ts';
import type { CatalogPage } from '../testing/catalogpage.ts';

declare const catalog: CatalogPage;

/**
 * Song 1 has three genres and three moods, of which the table shows two. Song 2 belongs to an
 * artist who has no record and brings its own name. Song 3 is on both albums, song 4 on none.
 */
const snapshot = small({
  sites: [{ id: 1, n: 'Mina', sns: ['instagram', 'youtube'], sl: { youtube: 'javascript:alert(1)' } }],
  tracks: [
    { id: 1, ly: 'https://songs.test/l/1', g: ['city', 'pop', 'rock'], m: ['calm', 'warm', 'x'], i: '/a.webp' },
    { id: 2, s: 9, a: 'Somebody', d: 61, i: '/b.webp' },
    { id: 3, i: '/c.webp' },
    { id: 4, i: '/d.webp' },
  ],
  albums: [
    { id: 7, t: 'First', tr: [3, 2] },
    { id: 8, t: 'Later', tr: [3] },
  ],
});

/** Songs that no catalog holds. */
async function addOthers({ page }: CatalogStage): Promise<void> {
  // They are put straight into the page's state, since they don't come with a snapshot: one is a
  // file of this computer, the other belongs to a channel.
  await page.evaluate(() => {
    catalog.S.tr.set('L:1', { id: 'L:1', t: 'demo_v7', a: 'Unknown artist', loc: 1, d: 5, u: '' });
    catalog.S.tr.set('C:4:t_1', { id: 'C:4:t_1', t: 'Only there', a: 'Room', ch: 4, d: 5, u: '', g: ['pop'] });
  });
}

/** Row by row: what the cells say, and what can be pressed there. */
const table = ({ page }: CatalogStage) =>
  page.locator('#center .tracks .trow').evaluateAll((rows) =>
    rows.map((row) => {
      // Takes only elements without children, so that a text is not repeated by what surrounds it.
      const texts = [...row.querySelectorAll(':not(:has(*))')].map((leaf) => leaf.textContent?.trim());
      // The names of the data attributes tell what a button does: `like`, `add`, or `rm,my` for
      // removing from a computer playlist.
      const buttons = [...row.querySelectorAll<HTMLElement>('.btns button')].map((one) => Object.keys(one.dataset));
      return [...texts, ...buttons.map((names) => `[${names.join()}]`)].filter(Boolean).join(' ');
    }),
  );

test('the table of songs', async () => {
  const stage = await openCatalog(snapshot);
  const { page } = stage;
  await addOthers(stage);
  const show = async (ids: (number | string)[], opt: object) => {
    await stage.go({ name: 'charts', ids, opt });
    return table(stage);
  };
  // Serves twice: the first three go beside the ranks of the chart below, and the whole list is
  // given to `mvTag` afterwards.
  const moves = [14, -3, 'n', 'r', 0, null];
  // Id 555 is unknown and leaves no gap: the plain table counts on from 1 to 4. In the chart its
  // rank 4 and its move of -3 go with it, so song 3 keeps 1,500 and NEW. Compact leaves out the
  // moods although they were asked for. Song 1 is on no album and shows its genres in that column.
  expect({
    mixed: await show([1, 555, 2, 'L:1', 'C:4:t_1'], {}),
    chart: await show([1, 555, 3], {
      ranks: [3, 4, 1500].map((r, i) => ({ id: 0, r, m: moves[i] })),
      mood: { cur: '', label: 'Mood', list: ['calm'] },
    }),
    compact: await show([3], { compact: true, mood: { cur: '', label: 'Mood', list: [] } }),
    mine: await show([3, 'L:1'], { my: 12, noAlbum: true, noNum: true, noArt: true }),
  }).toMatchInlineSnapshot(`
    {
      "chart": [
        "# Title Mood Album Time",
        "3 ▲14 Song 1 Mina Calm Warm City pop · Pop 3:00 [cc] [like] [add]",
        "1,500 NEW Song 3 Mina First 3:00 [like] [add]",
      ],
      "compact": [
        "1 Song 3 Mina 3:00 [like] [add]",
      ],
      "mine": [
        "Title Time",
        "Song 3 Mina 3:00 [like] [rm,my]",
        "demo_v7 Unknown artist 0:05 [rm,my]",
      ],
      "mixed": [
        "# Title Album Time",
        "1 Song 1 Mina City pop · Pop 3:00 [cc] [like] [add]",
        "2 Song 2 Somebody First 1:01 [like] [add]",
        "3 PC demo_v7 Unknown artist 0:05 [add]",
        "4 Only there Room Pop 0:05",
      ],
    }
  `);
  // Covers the moves that no row above shows. Null stands for no known move and gives no tag,
  // while 0 gives a dash.
  expect(
    await page.evaluate((list) => list.map((m) => catalog.cards.mvTag(m as number).text.replace(/<.*?>/g, '')), moves),
  ).toEqual(['▲14', '▼3', 'NEW', 'RE', '–', '']);

  await show([1], {});
  const network = page.locator('.sns-mini');
  // YouTube is taken although instagram comes first in the list. The link stored for it is a
  // script and no web address, so the button gets an address on the artist's site.
  expect([await network.getAttribute('title'), await network.getAttribute('data-ext')]).toEqual([
    'YouTube',
    'https://site1.example/#/links/youtube',
  ]);
  await stage.close();
});

test('what a press on a row or a card does', async () => {
  const stage = await openCatalog(snapshot);
  const { page } = stage;
  // The songs in the queue, the position in it, and where they were played from.
  const queue = () => page.evaluate(() => [catalog.S.queue, catalog.S.qi, catalog.S.ctx]);
  await stage.go({ name: 'charts', ids: [4, 1, 2], opt: { ctx: 'album:7' } });
  const row = page.locator('.trow[data-id="1"]');
  await row.locator('[data-like]').click();
  // Liking must not select the row as well. The one pressed button holds just an icon, hence a
  // single empty text.
  expect([await page.locator('.trow.sel').count(), await stage.texts('.trow [aria-pressed=true]')]).toEqual([0, ['']]);
  await row.locator('b').click();
  // A press on the title selects the row and plays nothing; the position is still -1.
  expect([await page.locator('.trow.sel').count(), (await queue())[1]]).toEqual([1, -1]);
  await row.locator('.pic').click();
  // A press on the picture plays. The queue is the table's own order and not that of album 7, and
  // song 1 is second in it.
  expect(await queue()).toEqual([[4, 1, 2], 1, { kind: 'album', id: 7 }]);

  // With the keyboard a table is one stop; its row's buttons follow, and then what stands behind the table.
  await page.locator('.trow[data-id="4"]').focus();
  await page.keyboard.press('ArrowDown');
  // Buttons are named by their label; the artist's link has none and is named by its text.
  const held = () => page.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
  const stops: (string | null)[] = [];
  for (let i = 0; i < 5; i++) {
    await page.keyboard.press('Tab');
    stops.push(await held());
  }
  expect(stops).toEqual(['Mina', 'YouTube', 'Lyrics', 'Like', 'Add to playlist']);
  await page.keyboard.press('Tab');
  // The controls of the other rows have a `tabindex` of -1, so the sixth press leaves the table.
  expect(await page.evaluate(() => !!document.activeElement!.closest('.tracks'))).toBe(false);

  await stage.go({ name: 'artistAlbums', id: 1 });
  const card = page.locator('.card', { hasText: 'Later' });
  await card.hover();
  await card.locator('.fab').click();
  // The round button plays the album without opening it: the artist's cards are still on the page.
  // Enter on the title, below, does open it.
  expect([await queue(), await stage.texts('.card b')]).toEqual([
    [[3], 0, { kind: 'album', id: 8 }],
    ['Later', 'First'],
  ]);
  await card.locator('b').press('Enter');
  expect(await stage.texts('h1')).toEqual(['Later']);
  await stage.close();
});

test('covers', async () => {
  const stage = await openCatalog(snapshot);
  const pictures = await stage.page.evaluate(() => {
    const { mosaic, albArt, av256 } = catalog.cards;
    // Reads the addresses out of the markup's text, so nothing has to be drawn or loaded.
    const sources = (markup: { text: string }) => [...markup.text.matchAll(/src="(.*?)"/g)].map((match) => match[1]);
    // Four pictures are drawn only if there are four and they are not all the same; otherwise the
    // first stands alone. A list's own pictures go before those of its songs, and empty ones are
    // dropped. Album 7 has no picture and takes that of its first song, number 3.
    return {
      four: sources(mosaic({ tr: [1, 2, 3, 4, 1] })),
      three: sources(mosaic({ tr: [1, 2, 3] })),
      same: sources(mosaic({ tr: [1, 1, 1, 1] })),
      own: sources(mosaic({ tr: [1, 2, 3, 4], i: ['https://x.test/1.webp', ''] })),
      none: mosaic({ tr: [555] }).text,
      album: albArt(catalog.S.alb.get(7)!),
      photos: ['/m/ab-64.webp?v=2', 'https://x.test/ab-64.webp', '/m/ab-640.webp', undefined].map(av256),
    };
  });
  // Paths that begin with a slash get the catalog's host in front; full addresses stay as they
  // are.
  const at = (name: string) => `https://tavrin.test/${name}.webp`;
  expect(pictures).toEqual({
    four: ['a', 'b', 'c', 'd'].map(at),
    three: [at('a')],
    same: [at('a')],
    own: ['https://x.test/1.webp'],
    none: '',
    album: at('c'),
    photos: ['/m/ab.webp?v=2', 'https://x.test/ab.webp', '/m/ab-640.webp', ''],
  });
  await stage.close();
});

test('a long description is cut to two lines and can be opened', async () => {
  const long = 'Sung to the fish 👨‍👩‍👧 that had heard it all before. '.repeat(200);
  const stage = await openCatalog(
    small({
      albums: [
        { id: 1, d: long },
        { id: 2, d: 'Short.' },
      ],
    }),
  );
  const { page } = stage;
  // The height of the paragraph in lines of text, whatever the font size.
  const lines = () =>
    page.locator('.desc').evaluate((p) => p.clientHeight / Number.parseFloat(getComputedStyle(p).lineHeight));
  await stage.go({ name: 'album', id: 1 });
  const wide = (await stage.texts('.desc-t'))[0]!;
  expect([await lines(), wide.at(-1), await stage.texts('.desc-more')]).toEqual([2, '…', ['more']]);
  await page.setViewportSize({ width: 800, height: 600 });
  // Polls because the text is cut again some time after the window has changed, not at once.
  await expect.poll(lines).toBe(2);
  // Two lines of a narrower window hold fewer characters, so the cut must have moved forward.
  expect((await stage.texts('.desc-t'))[0]!.length).toBeLessThan(wide.length);
  await page.getByRole('button', { name: 'more' }).click();
  expect([await stage.texts('.desc-t, .desc-more')]).toEqual([[long.trim(), 'less']]);
  await page.getByRole('button', { name: 'less' }).click();
  expect(await lines()).toBe(2);
  await stage.go({ name: 'album', id: 2 });
  expect(await stage.texts('.desc-t, .desc-more')).toEqual(['Short.']);
  await stage.close();
});

test('nobody can write markup into the page', async () => {
  // A tag with a handler, placeholders and replacement patterns, an attempt to end an attribute,
  // and text from right to left with a direction mark. If a script among them ran, it would set
  // `hacked`.
  const evil = [
    '<img src=x onerror="window.hacked=1">',
    '{{name}} $& $1 {n}',
    '"><script>hacked=1</script>',
    'שלום <b>עולם</b> \u202e!',
  ];
  // Ten thousand letters without a space would push the page wider if a line could not be cut or
  // broken.
  const text = `${evil.join(' ')} ${'x'.repeat(10_000)}`;
  const all = { t: text, n: text, a: text, d: text };
  const stage = await openCatalog(
    small({
      sites: [
        { id: 1, ...all, cc: text, u: text, c: text, sns: [text, 'youtube'], sl: { youtube: text, [text]: text } },
      ],
      tracks: [
        { id: 1, ...all, d: 9, g: [text], m: [text], l: [text], i: text, ly: text },
        { id: 2, ...all, d: 9, s: 5 },
      ],
      albums: [{ id: 1, ...all, tr: [1], l: text, i: text }],
      playlists: [
        { id: 1, t: text, tr: [1], o: 1, i: [text] },
        { id: 2, t: text, tr: [], o: 77 },
      ],
      members: [{ id: 1, n: text, h: text, a: text, u: text }],
    }),
  );
  const { page } = stage;
  // Song 2 names an artist who isn't in the catalog, so its view has to use the name on the song
  // itself.
  for (const view of [
    ...['album', 'playlist', 'owner', 'track', 'artist', 'artistAlbums', 'artistLinks'].map((name) => ({
      name,
      id: 1,
    })),
    ...[{ name: 'track', id: 2 }, { name: 'newsongs', lg: 'all' }, { name: 'artists', cc: text }, { name: 'artists' }],
    ...[{ name: 'playlists' }, { name: 'search', q: 'x' }, { name: 'search', q: `${text}?` }],
    { name: 'charts', ids: [1, 2], opt: { mood: { cur: text, label: text, list: [] } } },
  ]) {
    await stage.go(view);
    const seen = await page.evaluate((evil) => {
      const center = document.getElementById('center')!;
      // Names stand in a `b`, so a `b` inside another could only come from the text.
      const tags = center.querySelectorAll('script, [onerror], b b');
      // The strings must be readable as they were written, none may have become an element, and
      // nothing may stick out sideways.
      return [
        evil.every((part) => center.textContent!.includes(part)),
        tags.length,
        center.scrollWidth > center.clientWidth,
      ];
    }, evil);
    // The name is compared with itself so that a failure says which view it was.
    expect([view.name, ...seen]).toEqual([view.name, true, 0, false]);
  }
  // Asked once at the end, which also catches a handler that ran late in one of the earlier views.
  expect(await page.evaluate(() => 'hacked' in globalThis)).toBe(false);
  await stage.close();
});

test('records that lack nearly everything, and ids that lead nowhere', async () => {
  const bare = (id: number) => ({ id }) as never;
  // Record 1 has little more than its id, while others point to ids that don't exist, such as 50
  // and 404.
  const stage = await openCatalog({
    ...{ v: 1, at: '', hash: '', tracks: [bare(1), { id: 2, s: 50 } as never, { id: 3, s: 1 } as never] },
    ...{ sites: [bare(1)], albums: [{ id: 1, tr: [3, 404] } as never, { id: 2, s: 404 } as never] },
    ...{
      playlists: [bare(1), { id: 2, o: 404, tr: [404] } as never],
      members: [bare(1)],
      artists_top: [404, 1],
    },
  } as never);
  const { page } = stage;
  for (const name of ['album', 'playlist', 'owner', 'track', 'artist', 'artistAlbums', 'artistLinks']) {
    for (const id of [1, 2, 3, 404]) {
      await stage.go({ name, id });
      // Name and id are in the list only so that a failure shows them. The words looked for are
      // what a missing value turns into when it is written out as text.
      expect([name, id, await page.locator('#center').innerText()]).not.toContainEqual(
        expect.stringMatching(/undefined|null|NaN|object/),
      );
    }
    // The loop ends with id 404, which no record has, so the view on the page now is the empty
    // one.
    expect(await stage.texts('.empty')).toEqual(['–']);
  }
  for (const view of [
    { name: 'newsongs', lg: 'all' },
    { name: 'artists' },
    { name: 'artists', tab: 'new' },
    { name: 'playlists' },
    { name: 'search', q: 'a' },
  ]) {
    await stage.go(view);
    expect(await page.locator('#center').innerText()).not.toMatch(/undefined|null|NaN|object/);
  }
  await stage.close();
});
