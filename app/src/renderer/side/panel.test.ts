// The right panel in the real page, state by state.
import { expect, test } from 'vitest';
import type { Album, Site, Track } from '../../../common/snapshot.ts';
import { openPlayer, type Playing } from '../testing/player.ts';
import type { Player } from '../testing/playpage.ts';

/**
 * This name exists in the page: functions handed to page.evaluate run there, and the line merely
 * gives them a type.
 */
declare const player: Player;

const text = async ({ page }: Playing) => (await page.locator('#side').innerText()).split(/\s*\n\s*/).filter(Boolean);
/**
 * Titles of the album cards in order, with a star behind each card that has the class "here".
 */
const cards = ({ page }: Playing) =>
  page
    .locator('.albs button')
    .evaluateAll((all) => all.map((card) => (card as HTMLElement).title + (card.matches('.here') ? '*' : '')));

test('before anything plays it shows the channel of the member', async () => {
  const stage = await openPlayer(['song']);
  const { page } = stage;
  // Two artists make the member M2 and three make it M3, so the name differs between the two
  // pushes below.
  const signIn = (artists: object[]) =>
    stage.push('account.onChange', { name: `M${artists.length}`, likes: [], channels: { artists } } as never);
  expect(await text(stage)).toEqual(['About', 'Play a song to meet its artist.']);
  await page.click('#b-lyrics');
  // Lyrics mode has nothing to show without a song and falls through to the idle text; the second
  // press turns the mode off again.
  expect((await text(stage))[0]).toBe('About');
  await page.click('#b-lyrics');

  // The older channel is listed first, yet the one with id 9 has to appear, under its artist name
  // because its title is empty.
  const old = { id: 3, title: 'Old', artist: 'M', url: 'https://old.example', public_id: 'old' };
  const fresh = { id: 9, title: '', artist: 'Night Ferry', url: 'https://ferry.example/', public_id: 'ferry' };
  await signIn([old, fresh]);
  expect((await text(stage)).slice(0, 3)).toEqual(['My artist channel', 'Night Ferry', 'ferry.example/']);
  // Its number belongs to another site of the catalog, its public id to Mina's.
  await signIn([old, { ...fresh, id: 70 }, { ...fresh, id: 80, public_id: 'mina_01' }]);
  // siteOfChannel has to find Mina's site by the public id, since the channel's number, 80, does
  // not lead to it.
  expect(await text(stage)).toContain('Mina Room');
  await stage.close();
});

test('the artist of the song', async () => {
  const stage = await openPlayer(Array.from({ length: 8 }, () => 'song'));
  const { page, catalog } = stage;
  const networks = 'youtube instagram tiktok facebook x threads soundcloud spotify applemusic bandcamp suno udio'.split(
    ' ',
  );
  // The host ends in workers.dev, which brings up the advice about a domain. Of the twelve
  // networks, x alone has a link given here.
  const site: Site = {
    ...catalog.sites[0]!,
    u: 'https://mina.songs.workers.dev/room',
    sns: networks,
    sl: { x: 'https://x.com/mina' },
  };
  const album = (id: number, tr: number[]): Album => ({ id, s: 7, t: `Album ${id}`, a: '', tr, f: id });
  // Song 1 is on albums 2 and 1, while the six after them hold song 2. This puts the albums of
  // song 1 beyond the first six.
  const albums = [album(1, [1]), album(2, [2, 1]), ...[3, 4, 5, 6, 7, 8].map((id) => album(id, [2]))];
  await stage.push('onSnapshot', { ...catalog, hash: 'b', sites: [site], albums });
  await stage.play(1);

  const shown = await text(stage);
  expect(shown).toEqual(
    expect.arrayContaining(['mina.songs.workers.dev/room', 'Mina Room', 'South Korea', '8 songs', 'City pop', 'Pop']),
  );
  expect(shown.join()).toContain('Get a domain of your own');
  // The five newest; a press plays them from there.
  expect(await page.locator('.mini b').allTextContents()).toEqual([8, 7, 6, 5, 4].map((n) => `Song ${n}`));
  // The albums with this song are older than the six newest ones and stand in front of them.
  expect(await cards(stage)).toEqual(['Album 2*', 'Album 1*', 'Album 8', 'Album 7', 'Album 6', 'Album 5']);
  // Index 4 is x, which opens the link given above; index 0 is youtube, which gets an address
  // built from the site's. The row of buttons stands twice in the panel, hence .about in the
  // selector.
  await page.locator('.about .sns button').nth(4).click();
  await page.locator('.about .sns button').nth(0).click();
  expect([await page.locator('.about .sns button').count(), stage.calls('open')]).toEqual([
    10,
    [['https://x.com/mina'], ['https://mina.songs.workers.dev/room/#/links/youtube']],
  ]);

  // Row 1 is Song 7. The press queues all five rows in the order shown and starts at that one; the
  // 7 in the context is the site's id, not the song's.
  await page.locator('.mini').nth(1).click();
  expect(await page.evaluate(() => [player.S.queue, player.S.cur, player.S.ctx])).toEqual([
    [8, 7, 6, 5, 4],
    7,
    { kind: 'artist', id: 7 },
  ]);
  expect(await page.locator('.mini.playing').allInnerTexts()).toEqual([expect.stringContaining('Song 7')]);
  // A song on no album stands beside five albums.
  expect(await cards(stage)).toEqual(['Single*', 'Album 8', 'Album 7', 'Album 6', 'Album 5', 'Album 4']);

  // An artist with a domain of their own needs no advice; a file of this computer has no artist here.
  await stage.push('onSnapshot', { ...catalog, hash: 'c' });
  expect((await text(stage)).join()).not.toContain('Get a domain');
  // The local song names no site, so the panel finds neither a site nor a channel for it and ends
  // at the idle text.
  await page.evaluate(() => {
    player.S.tr.set('L:1', { id: 'L:1', t: 'Demo', a: 'Me', d: 3, u: '', loc: 1 });
    player.go({ name: 'songs', ids: ['L:1'], ctx: 'local' });
  });
  await page.click('.trow .pic');
  expect(await text(stage)).toEqual(['About', 'Play a song to meet its artist.']);
  await stage.close();
});

test('the queue lists the next forty songs', async () => {
  const stage = await openPlayer(['song']);
  const { page, catalog } = stage;
  const tracks = Array.from(
    { length: 250 },
    (_, i): Track => ({ ...catalog.tracks[0]!, id: i + 1, t: `Song ${i + 1}` }),
  );
  await stage.push('onSnapshot', { ...catalog, hash: 'b', tracks });
  await page.evaluate(() => player.go({ name: 'songs', ids: [...player.S.tr.keys()], ctx: 'list:1' }));
  await stage.play(2);
  await page.click('#b-queue');
  const songs = page.locator('#side .mini b');
  // After Song 2 there are 248 songs to come: forty are drawn, while the queue itself keeps all
  // 250.
  expect([
    await songs.count(),
    await songs.first().textContent(),
    await page.evaluate(() => player.S.queue.length),
  ]).toEqual([40, 'Song 3', 250]);
  // By keyboard, and it keeps the place.
  await page.locator('#side .mini').nth(2).focus();
  // The third row is Song 5, so the list begins at Song 6 afterwards.
  await page.keyboard.press('Enter');
  expect([await page.evaluate(() => player.S.cur), await songs.first().textContent()]).toEqual([5, 'Song 6']);
  await stage.play(250);
  expect(await text(stage)).toEqual(['Up next', 'Nothing is queued.']);
  await page.click('#b-queue');
  expect((await text(stage)).join()).toContain('Mina Room');
  await stage.close();
});
