// Playing in the real page with real songs: the way through a queue, what counts as a play, and songs that fail.
import { test } from 'vitest';
import { openPlayer, type Playing, serveSongs } from '../testing/player.ts';
import type { Player } from '../testing/playpage.ts';

/**
 * Lives in the page and not in the test's own process. Only callbacks handed to page.evaluate may
 * touch it, and what they need from a test has to go in as an argument.
 */
declare const player: Player;

/**
 * Each click waits for the one before it. The order counts, because buttons such as shuffle turn a
 * mode on and off in turn.
 */
const press = ({ page }: Playing, ...names: string[]) =>
  names.reduce((done, name) => done.then(() => page.click(`[data-act="${name}"]`)), Promise.resolve());
/**
 * The current song's id and its place in the queue, counted from 0: [2, 1] is song 2 in second
 * place.
 */
const current = ({ page }: Playing) => page.evaluate(() => [player.S.cur, player.S.qi]);
const queue = ({ page }: Playing) => page.evaluate(() => player.S.queue);
/**
 * Reads what was stored and not the page's memory. The newest entry comes first.
 */
const history = ({ page }: Playing) =>
  page.evaluate(() => JSON.parse(localStorage.getItem('tvr.history') ?? '[]') as Player['S']['hist']);

test.concurrent('a song counts as a play once, after 31 seconds of listening', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song'], { store: { repeat: 'one' } });
  const reports = () => stage.calls('queuePlay');
  await stage.play(1);
  await stage.heard(1);
  await stage.listen(8);

  // Ten seconds further on: they are not heard.
  const before = await stage.at();
  // Each press of the arrow moves the song on by 5 seconds, so two make the 10. The check below
  // allows more, since the song plays on meanwhile.
  await stage.page.focus('#seek');
  await stage.page.keyboard.press('ArrowRight');
  await stage.page.keyboard.press('ArrowRight');
  expect(await stage.at()).toBeGreaterThanOrEqual(before + 10);
  // The number is a place in the song, not a length of time. Heard so far are 8 seconds before the
  // jump to about 18 and 21.5 after it, together about 29.5: just short of 31.
  await stage.listen(39.5);
  expect(reports()).toEqual([]);

  // The song begins again by itself, and what is heard now counts as well.
  await stage.end();
  // With repeat on one song, next goes back to 0 and returns before it reaches load. No new report
  // is begun, so the 29.5 seconds stay and less than 2 more are enough.
  expect(await stage.at()).toBeLessThan(5);
  await stage.listen(5);
  expect(reports()).toHaveLength(1);
  const report = reports()[0]![0];
  expect(report).toMatchObject({ track_id: 1, source: 'album' });
  // Listening is added up at timeupdate events, which come in steps, so the count can be somewhat
  // past 31 when the report goes out.
  expect([31, 32]).toContain(report.played_seconds);

  // Hearing it once more is no second play.
  await stage.listen(39);
  await press(stage, 'next');
  await stage.heard(2);
  expect(reports()).toHaveLength(1);
  // A precision of -0.5 allows a difference of about 1.6 seconds. The entry of song 1 keeps
  // roughly the seconds that were reported, although far more of it has been heard by now.
  expect(await history(stage)).toMatchObject([
    { id: 2, ctx: 'album:21' },
    { id: 1, ctx: 'album:21', sec: expect.closeTo(report.played_seconds, -0.5) },
  ]);
  await stage.close();
});

test.concurrent('songs that are not in the catalog are never reported', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song']);
  await stage.page.evaluate(() => {
    // A copy of song 1 under an id that is a string, with a channel and no site. It plays the same
    // sound, so only what it is can keep it from being reported.
    player.S.tr.set('C:4:t_1', { ...player.S.tr.get(1)!, id: 'C:4:t_1', ch: 4, s: undefined } as never);
    player.go({ name: 'songs', ids: ['C:4:t_1', 2], ctx: 'chan:4' });
  });
  await stage.page.locator('.trow .pic').first().click();
  await expect.poll(stage.at).toBeGreaterThan(0);
  // Well past the 31 seconds at which a song of the catalog would be reported.
  await stage.listen(39);
  await stage.end();
  await stage.heard(2);
  // Song 2 has just begun and stands first in the history, so the song before it is at index 1.
  expect([stage.calls('queuePlay'), (await history(stage))[1]]).toEqual([
    [],
    expect.objectContaining({ id: 'C:4:t_1', sec: 0 }),
  ]);
  await stage.close();
});

test.concurrent('the way through a queue', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song', 'song'], { store: { shuffle: true } });
  const { page } = stage;
  // In its order although the shuffle mode is on.
  await stage.play(2);
  await stage.heard(2);
  // playList mixes the songs only when its own argument asks for it. The stored mode alone leaves
  // the order as it is.
  expect([await queue(stage), await current(stage)]).toEqual([
    [1, 2, 3],
    [2, 1],
  ]);

  // Paused, so that the position stays where the test puts it. At 4 seconds, past the limit of 3,
  // prev goes to the start of the same song; at 2 it goes to the song before.
  await press(stage, 'toggle');
  await stage.audio({ currentTime: 4 });
  await press(stage, 'prev');
  expect([await current(stage), await stage.at()]).toEqual([[2, 1], 0]);
  await stage.audio({ currentTime: 2 });
  await press(stage, 'prev');
  await stage.heard(1);
  await press(stage, 'prev');
  // Nothing comes before the first song: prev stays there and doesn't go round to the end of the
  // list.
  expect(await current(stage)).toEqual([1, 0]);

  // Off and on again: the current song plays on, in front of the others, and the order of the list comes back.
  await press(stage, 'shuffle', 'next', 'shuffle');
  expect(await page.locator('#toast').textContent()).toBe('Shuffle on');
  // The mode was on from the store, so the first press turns it off and the last one on again.
  // Only the current song has a sure place, the first; the others are compared sorted.
  expect([await current(stage), (await queue(stage))[0], (await queue(stage)).toSorted()]).toEqual([
    [2, 0],
    2,
    [1, 2, 3],
  ]);
  // Turning the mode off takes the order from base_q and looks up song 2 in it, which gives place
  // 1.
  await press(stage, 'shuffle');
  expect([await queue(stage), await current(stage)]).toEqual([
    [1, 2, 3],
    [2, 1],
  ]);

  // The end of the list: it stops by itself, a press begins again, and so does the repeat mode.
  await press(stage, 'next');
  await stage.heard(3);
  await stage.end();
  await expect.poll(stage.bar).toEqual(['Song 3', 'Play']);
  // The button of the list starts it from its beginning.
  await page.evaluate(() => {
    // With data-toggle a press on the list that plays would pause or resume it. Since the audio
    // has ended, the handler goes on to playList instead and starts at song 1.
    const button = document.createElement('button');
    Object.assign(button.dataset, { play: 'album', id: '21', toggle: '' });
    document.querySelector('h1')!.append(button);
    button.click();
    button.remove();
  });
  await stage.heard(1);
  await press(stage, 'repeat');
  expect(await page.locator('#toast').textContent()).toBe('Repeat all — the list starts over');
  await press(stage, 'prev');
  await stage.play(3);
  await stage.heard(3);
  // Song 3 is the last. A step that nobody asked for goes round to song 1 only because the mode is
  // now to repeat all.
  await stage.end();
  await stage.heard(1);

  // A newer catalog without the next song: it is heard all the same, and gone after that.
  const newer = (hash: string) => {
    // Both pushes carry the same songs, 1 and 3, under different hashes. The first comes while
    // song 2 is still ahead in the queue, the second when it has been heard.
    const tracks = stage.catalog.tracks.filter(({ id }) => id !== 2);
    return stage.push('onSnapshot', { ...stage.catalog, hash, tracks });
  };
  await newer('b');
  for (const id of [2, 3]) {
    await press(stage, 'next');
    await stage.heard(id);
  }
  await newer('c');
  await press(stage, 'toggle');
  // Below the limit of 3 seconds, so that prev looks for an earlier song. It passes over song 2,
  // which the catalog no longer has, and lands on song 1.
  await stage.audio({ currentTime: 0 });
  await press(stage, 'prev');
  await stage.heard(1);
  await stage.close();
});

test.concurrent('lists that the page starts', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song', 'song', 'song']);
  const { page } = stage;
  /** Puts a control into the page, presses it, and tells what plays from where. */
  const started = (data: Record<string, string>) =>
    page.evaluate((values) => {
      const button = document.createElement('button');
      Object.assign(button.dataset, values);
      document.querySelector('h1')!.append(button);
      button.click();
      button.remove();
      // Can be read right after the click, as the handlers set all this before click returns. The
      // last value is the list noted in the history, which may differ from the one that plays now.
      const { cur, ctx, hist, queue: ids } = player.S;
      return [ids.join(''), cur, `${ctx?.kind}:${ctx?.id}`, hist[0]?.ctx];
    }, data);
  await page.evaluate(() => {
    // Song 99 is the newest like but isn't in the catalog, so the liked list is 4 and then 1. In
    // the same way the listener's own list comes down to 3 and 1.
    player.S.likes = new Set([1, 4, 99]);
    player.S.likeAt = { 1: 5, 4: 9, 99: 10 };
    player.S.my = [{ id: 3, t: 'Mine', tr: [3, 'L:gone', 1], at: 0 }];
  });

  // The song of a song page leads on into its album, for which the later songs count.
  expect(await started({ play: 'track', id: '3' })).toEqual(['1234', 3, 'album:21', 'track:3']);
  // The queue now belongs to the album, yet song 3 still counts as its own page's list. So this
  // press pauses it and starts nothing anew.
  expect(await started({ play: 'track', id: '3', toggle: '' })).toEqual(['1234', 3, 'album:21', 'track:3']);
  expect(await page.evaluate(() => document.querySelector('audio')!.paused)).toBe(true);
  expect(await started({ play: 'liked', id: '' })).toEqual(['41', 4, 'liked:0', 'liked:0']);
  expect(await started({ play: 'mypl', id: '3' })).toEqual(['31', 3, 'mypl:3', 'mypl:3']);
  // Equally popular songs: the newest first.
  expect(await started({ play: 'artist', id: '7' })).toEqual(['4321', 4, 'artist:7', 'artist:7']);
  // Starts at index 1 of the given list, song 2. The list's name comes from that song's own site,
  // 7.
  expect(await started({ pid: '2', plist: '4,2,1', pi: '1' })).toEqual(['421', 2, 'artist:7', 'artist:7']);
  expect(await started({ qjump: '2' })).toEqual(['421', 1, 'artist:7', 'artist:7']);
  // Nothing to play: what plays goes on.
  expect(await started({ play: 'album', id: '99' })).toEqual(['421', 1, 'artist:7', 'artist:7']);
  const [ids, cur] = await started({ shuffle: 'album', id: '21' });
  // The song to begin with is drawn at random and then put first, so the queue's first id must be
  // the current one, whichever it is.
  expect([[...String(ids)].sort().join(''), String(ids)[0]]).toEqual(['1234', String(cur)]);
  await stage.close();
});

test.concurrent('three songs in a row that fail stop the music', async ({ expect }) => {
  const stage = await openPlayer(['song', 'gone', 'gone', 'gone', 'song', 'song'], { now: '2026-03-14T21:04:00Z' });
  const { page } = stage;
  await stage.play(1);
  await stage.heard(1);
  // From here the page's timers move only with runFor, so the wait before a failed song is passed
  // over can be measured exactly.
  await page.clock.pauseAt('2026-03-14T21:30:00Z');
  const failed = async (id: number) => {
    // Code 4 is the media element's error for a source it can't use.
    await expect.poll(() => page.evaluate(() => document.querySelector('audio')!.error?.code)).toBe(4);
    await expect
      .poll(() => page.locator('#toast.on').allTextContents())
      .toEqual(["This song can't be played right now."]);
    expect((await current(stage))[0]).toBe(id);
    // Takes the message away by hand, so that the next failure has to show one of its own.
    await page.evaluate(() => document.getElementById('toast')!.classList.remove('on'));
  };
  await press(stage, 'next');
  for (const id of [2, 3]) {
    await failed(id);
    // The step comes after 1200 milliseconds: at 1150 the failed song is still current, and 100
    // more bring the next one.
    await page.clock.runFor(1150);
    expect((await current(stage))[0]).toBe(id);
    await page.clock.runFor(100);
  }
  await failed(4);
  // The third failure in a row pauses and sets no timer, so however long the clock runs, song 4
  // stays.
  await page.clock.runFor(5000);
  await expect.poll(stage.bar).toEqual(['Song 4', 'Play']);
  await press(stage, 'next');
  await stage.heard(5);

  // A song is started again, or another one, while the page waits to pass over a broken one.
  stage.service.answer('/demo/song/a/t_6', { status: 503, times: 1 });
  await stage.play(6);
  await failed(6);
  // The step past song 6 is still waiting on the stopped clock. Starting the song again has to
  // cancel it.
  await press(stage, 'toggle');
  await stage.heard(6);
  await page.clock.runFor(5000);
  expect((await current(stage))[0]).toBe(6);
  await stage.play(2);
  await failed(2);
  await stage.play(6);
  await stage.heard(6);
  await page.clock.runFor(5000);
  // Song 6 is the last in the queue, so a leftover step would find no next song and pause. The bar
  // shows that, while the current song would stay the same.
  await expect.poll(stage.bar).toEqual(['Song 6', 'Pause']);
  await stage.close();
});

test.concurrent('without a network the song waits, and goes on where it was', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song', 'song'], { now: '2026-03-14T21:04:00Z' });
  const { page } = stage;
  await stage.play(1);
  await stage.heard(1);
  await press(stage, 'toggle');
  await page.clock.pauseAt('2026-03-14T21:30:00Z');
  await page.context().setOffline(true);
  await press(stage, 'next');
  await expect
    .poll(() => page.locator('#toast.on').allTextContents())
    .toEqual(["Can't reach Tavrin. Check your connection."]);
  // Longer than a broken song would be given.
  await page.clock.runFor(1500);
  expect((await current(stage))[0]).toBe(2);
  // Brings the page's online event, which asks for the song again. It does so only because the
  // listener hasn't paused since the start; the failure itself doesn't count as a pause.
  await page.context().setOffline(false);
  await stage.heard(2);

  // In the middle of a song, of which some is loaded that hasn't been heard. The browser still has the other ones whole.
  const { u = '' } = stage.catalog.tracks[2]!;
  const song = Buffer.from(await (await fetch(u)).arrayBuffer());
  const half = Math.floor(song.length / 2);
  // Gives the first half of the song and refuses the rest. The browser learns the full length from
  // the header, so the song breaks off in the middle and doesn't simply end.
  await page.route(u, (route) => {
    if (!route.request().headers()['range']?.startsWith('bytes=0-')) return route.fulfill({ status: 503 });
    const headers = {
      'access-control-allow-origin': '*',
      'accept-ranges': 'bytes',
      'content-type': 'audio/mpeg',
      'content-range': `bytes 0-${half - 1}/${song.length}`,
    };
    return route.fulfill({ status: 206, headers, body: song.subarray(0, half) });
  });
  const line = (onLine: boolean) =>
    page.evaluate((value) => {
      // Changes only what the page believes about the network; requests still go through. Without
      // configurable, the second call couldn't define the property again.
      Object.defineProperty(navigator, 'onLine', { value, configurable: true });
      if (value) dispatchEvent(new Event('online'));
    }, onLine);
  // Has to come before the song breaks off, because failed looks at onLine at that moment. Were it
  // true, the song would count as broken and be passed over.
  await line(false);
  await stage.play(3);
  await stage.audio({ playbackRate: 16 });
  // Code 2 is an error of the network after the song had been usable, unlike the 4 of a song that
  // can't be had at all.
  await expect.poll(() => page.evaluate(() => document.querySelector('audio')!.error?.code)).toBe(2);
  const broke = await stage.at();
  await page.unroute(u);
  await line(true);
  await stage.heard(3);
  expect([broke > 0, (await stage.at()) >= broke]).toEqual([true, true]);
  await stage.close();
});

test.concurrent('a site that never answers has failed after 20 seconds', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song'], { now: '2026-03-14T21:04:00Z' });
  const { page } = stage;
  // A handler that does nothing leaves the request open: no answer and no error.
  await page.route('**/a/t_1', () => {});
  await page.clock.pauseAt('2026-03-14T21:30:00Z');
  // Begun before the song is started and awaited only afterwards, so that the event can't be
  // missed.
  const waits = page.evaluate(
    () => new Promise<void>((done) => document.querySelector('audio')!.addEventListener('waiting', () => done())),
  );
  await stage.play(1);
  await waits;
  await page.clock.runFor(19_000);
  expect((await current(stage))[0]).toBe(1);
  // That makes 22 seconds in all: 20 of silence until the song has failed and 1.2 until the step
  // to the next one.
  await page.clock.runFor(3000);
  await stage.heard(2);
  await stage.close();
});

test.concurrent('a song that fails is asked for again when it repeats or is started anew', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song'], { store: { repeat: 'one' }, now: '2026-03-14T21:04:00Z' });
  const { page, service } = stage;
  const failed = () => expect.poll(() => page.evaluate(() => document.querySelector('audio')!.error?.code)).toBe(4);
  await page.clock.pauseAt('2026-03-14T21:30:00Z');
  service.answer('/demo/song/a/t_2', { status: 503, times: 1 });
  await stage.play(2);
  await failed();
  await expect.poll(() => page.locator('#toast.on').count()).toBe(1);
  await page.clock.runFor(1250);
  await stage.heard(2);
  // The repeat starts the same song without load, so the history gets no second entry.
  expect(await history(stage)).toHaveLength(1);
  // From repeating one song, the next mode in the round is off.
  await page.click('[data-act="repeat"]');

  // The service goes away. What is loaded plays on, the next song can't be had.
  await service.close();
  const before = await stage.at();
  await expect.poll(stage.at).toBeGreaterThan(before);
  await press(stage, 'next');
  await failed();
  await expect.poll(stage.bar).toEqual(['Song 1', 'Play']);
  // On the same port, so that the addresses in the catalog lead to songs again.
  const back = await serveSongs(service.port);
  await press(stage, 'toggle');
  await stage.heard(1);
  expect((await stage.bar())[1]).toBe('Pause');
  await back.close();
  await stage.close();
});

test.concurrent('the system and the tray steer the music', async ({ expect }) => {
  const stage = await openPlayer(['song', 'song'], {
    store: { history: [{ id: 2, at: 1, ctx: '' }] },
  });
  const { page } = stage;
  // Nothing is loaded yet, so toggle starts the song heard last, as a queue of that one song.
  await stage.push('onTray', 'toggle');
  await stage.heard(2);
  expect(await queue(stage)).toEqual([2]);
  expect(
    await page.evaluate(() => {
      const { title, artist } = navigator.mediaSession.metadata!;
      return [title, artist, document.title];
    }),
  ).toEqual(['Song 2', 'Mina Room', 'Song 2 · Mina Room']);
  await stage.push('onTray', 'toggle');
  await expect.poll(stage.bar).toEqual(['Song 2', 'Play']);
  await stage.play(1);
  await stage.push('onTray', 'next');
  await stage.heard(2);
  await stage.close();
});

test.concurrent('waiting plays can be sent at once', async ({ expect }) => {
  // Set once the page calls sendNow. Until the test calls it, the sending stays under way and its
  // state can be looked at.
  let answer: (result: { ok: boolean }) => void = () => {};
  const stage = await openPlayer(['song'], {
    timezone: 'UTC',
    bridge: { sendNow: () => new Promise((resolve) => (answer = resolve)) },
  });
  const { page } = stage;
  const line = async () => [await page.locator('#send-st').textContent(), await page.locator('#b-send').isEnabled()];
  expect(stage.calls('outboxStart')).toEqual([[expect.stringMatching(/^pc[0-9a-z]{22}$/)]]);
  await stage.push('onOutbox', { pending: 0, sent_at: 0 });
  expect(await line()).toEqual([expect.stringContaining('Nothing to send'), false]);
  await stage.push('onOutbox', { pending: 3, sent_at: 0 });
  expect(await line()).toEqual(['3 plays/likes waiting to be sent', true]);
  await page.click('#b-send');
  // The button is off although 3 still wait, because a sending is under way. The bridge was called
  // once, with no arguments.
  expect([await line(), stage.calls('sendNow')]).toEqual([['3 plays/likes waiting to be sent', false], [[]]]);
  // Comes before the answer. When the sending is over, the page paints the status it kept last, so
  // this one must still stand there.
  await stage.push('onOutbox', { pending: 0, sent_at: Date.parse('2026-03-14T21:04:00Z') });
  answer({ ok: true });
  await page.getByText('Your plays and likes are now counted on Tavrin.').waitFor();
  expect(await line()).toEqual(['All sent (21:04)', false]);
  await stage.close();
});
