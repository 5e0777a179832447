// Songs on their way from the artist's disk to the site: real files, the built screen, the built site.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page, Request } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { tone } from '../../../../../../../local/mp3.ts';
import { soon } from '../../../testing/testsite.ts';
import { type AdminSite, notice, openAdminSite } from '../../testing/adminsite.ts';
import { faultsOf } from '../../testing/looks.ts';
import { wave } from './testing/wave.ts';

/**
 * A file by its name and its bytes. `choose` writes it to disk first, while `drop` hands the bytes
 * straight to the page.
 */
type Given = { name: string; buffer: Buffer };

const LABEL = { scope: 'track', status: 'active', help: {}, display: {}, known: true };
/**
 * The keys are the lower-cased English names, so `Sad` in a file name ends up stored as `sad`.
 */
const MOODS = ['Sad', 'Calm', 'Romantic', 'Lonely'].map((en) => ({ key: en.toLowerCase(), label: { en } }));
const FIELDS = {
  schema: 'fields-1',
  version: 1,
  fields: [{ ...LABEL, key: 'mood', type: 'multiselect', label: { en: 'Mood' }, options: MOODS, max_select: 2 }],
};
/**
 * The length in bytes matters too: with parts of 100,000 bytes it has to make exactly three, so it
 * must lie above 200,000 and not above 300,000.
 */
const minute = Buffer.from(tone(60, (time) => 0.3 * Math.sin(2000 * time)));
const song = (name: string, buffer: Buffer = minute): Given => ({ name, buffer });

const folder = mkdtempSync(join(tmpdir(), 'songs-'));
let admin: AdminSite;

beforeAll(async () => {
  admin = await openAdminSite();
  await admin.site.bucket.put('meta/fields.json', JSON.stringify(FIELDS));
  await admin.site.later(60_000);
});
afterEach(() => admin.rest());
afterAll(async () => {
  await admin.close();
  rmSync(folder, { recursive: true });
});

/** The songs tab, with the requests that change something on the site: `POST tracks`, `PUT audio`. */
async function openSongs(prepare?: (page: Page) => Promise<unknown>) {
  // The list keeps filling after it is returned, so a test can look at it at any moment. Queries
  // are kept, as in `PUT audio?defer=1`, which is why tests compare such entries by their
  // beginning.
  const sent: string[] = [];
  const note = (request: Request) => {
    const { pathname, search } = new URL(request.url());
    if (request.method() !== 'GET') sent.push(`${request.method()} ${pathname.split('/').at(-1)}${search}`);
  };
  const page = await admin.open('#songs', { prepare });
  // This lasts only as long as the document: a test that reloads the page has to run it again.
  await page.evaluate(withoutPauses);
  page.on('request', note);
  return { page, sent };
}

/** The site here takes changes as they come, so nobody has to wait a second between them. */
function withoutPauses(): void {
  // The original has to be held here, because `hurried` takes its place on `window` and would
  // otherwise call itself. The function runs inside the page, so it can't use anything from this
  // module.
  const wait = setTimeout;
  // Waits of up to 1000 ms shrink to nothing and longer ones keep their length: 1000 becomes 0,
  // 1001 stays 1001.
  const hurried = (work: () => void, ms = 0) => wait(work, ms > 1000 ? ms : 0);
  Object.assign(window, { setTimeout: hurried });
}

async function choose(page: Page, files: Given[]): Promise<void> {
  // Listening starts before the click, since the event could otherwise pass unnoticed. It is
  // awaited only once the files are on the disk.
  const chooser = page.waitForEvent('filechooser');
  await page.click('[data-act=pick]');
  for (const { name, buffer } of files) writeFileSync(join(folder, name), buffer);
  await (await chooser).setFiles(files.map(({ name }) => join(folder, name)));
  await page.locator('#upload-form').waitFor();
}

/** What a hand does that lets files go over the page. */
async function drop(page: Page, files: Given[]): Promise<void> {
  // Arguments for the page are serialized, so the bytes travel as base64 text. `atob` gives one
  // character per byte, and its code is the byte again.
  const given = files.map(({ name, buffer }) => ({ name, bytes: buffer.toString('base64') }));
  await page.evaluate((all) => {
    const dataTransfer = new DataTransfer();
    for (const { name, bytes } of all) {
      dataTransfer.items.add(new File([Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0))], name));
    }
    // The event has to bubble: it starts at the body, but the listener that takes the files sits
    // on the document.
    document.body.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
  }, given);
}

async function send(page: Page): Promise<void> {
  // The box is there only until the rights have been confirmed once. `count` doesn't wait, so the
  // form must already be open, as it is after `choose`.
  const rights = page.locator('[name=rights]');
  if (await rights.count()) await rights.check();
  await page.click('#upload-form .primary');
}

const rows = (page: Page) =>
  page
    .locator('.stu-uping')
    .allTextContents()
    .then((all) => all.map(tidy));
const tidy = (text: string) => text.replace(/\s+/g, ' ').trim();
const stored = async () => (await admin.artist.get('/api/admin/state')).json.tracks as Record<string, unknown>[];

test('dropped songs take genre, mood, language and picture from their names and neighbours', async () => {
  const { page, sent } = await openSongs();
  // The sides differ on purpose: the square pictures checked further down can be no larger than
  // the shorter one, 700.
  const photo = await sharp({ create: { width: 1000, height: 700, channels: 3, background: '#7a5' } })
    .jpeg()
    .toBuffer();
  // Neither a picture nor a text opens the form without a song beside it. The text holds MP3
  // bytes, so it is the name that rules it out.
  await drop(page, [song('Song (Live).jpg', photo), song('notes.txt')]);
  await notice(page, 'Only WAV and MP3 files.');
  // What is too much is said. Nothing of it joins the next drop.
  const tiny = Buffer.from('x');
  // 53 files leave 50 in the form and 3 outside. One byte each is enough, because the form is
  // closed again before anything is sent.
  await drop(
    page,
    Array.from({ length: 53 }, (_, i) => song(`${i}.mp3`, tiny)),
  );
  await soon(() => page.locator('#upload-form .msg').textContent()).toBe('Up to 50 songs at once. Left out: 3.');
  expect(await page.locator('#upload-form h2').textContent()).toBe('50 files');
  await page.click('#upload-form [data-close]');
  // Five files make two songs. The picture and the lyrics join `Song (Live)` by name, whatever the
  // case of the letters, and its brackets stay in the title because they hold no codes.
  await drop(page, [
    song('01 Rain (R_B, Soul; Sad, en).mp3'),
    song('Song (Live).mp3'),
    song('Song (Live).jpg', photo),
    song('SONG (live).LRC', Buffer.from('[00:01.00]Hello\n[00:03.50]World')),
    song('notes.txt'),
  ]);
  const form = page.locator('#upload-form');
  await soon(() => form.locator('h2').textContent()).toBe('2 files');
  const lines = form.locator('.stu-uplist li');
  expect((await lines.allTextContents()).map(tidy)).toEqual(['RainR&B · Soul / Sad / English', 'Song (Live)']);
  expect(await lines.locator('i').evaluateAll((icons) => icons.map((one) => one.className))).toEqual([
    'image',
    'lyrics',
  ]);
  // Only `Song (Live)` lacks a genre, as `Rain` brings two in its name. The choice of jazz below
  // must therefore reach the first and leave the second as it is.
  expect(await form.locator('.field > span').textContent()).toBe('Genre for 1 files without one');
  expect(await faultsOf(page)).toEqual([]);

  // Enter submits the form with the box still empty. The focus has to move to the box, and nothing
  // may have reached the site.
  await page.keyboard.press('Enter');
  await notice(page, 'Please check the box to confirm you have the right to use these songs commercially.');
  expect(await page.locator('[name=rights]').evaluate((box) => box === document.activeElement)).toBe(true);
  expect(sent).toEqual([]);
  await form.locator('select').selectOption('jazz');
  await send(page);
  await notice(page, 'Uploaded 2 songs.');
  // Both songs share a single commit, and it comes after every other change, so the site is
  // published once with everything in place.
  expect(sent.filter((one) => one === 'POST commit')).toHaveLength(1);
  expect(sent.at(-1)).toBe('POST commit');

  const songs = await stored();
  const [live, rain] = ['Song (Live)', 'Rain'].map((title) => songs.find((one) => one['title'] === title));
  expect(rain).toMatchObject({
    title: 'Rain',
    genres: ['rnb', 'soul'],
    langs: ['en'],
    ext: { mood: ['sad'] },
    duration: 60,
  });
  expect(live).toMatchObject({ title: 'Song (Live)', genres: ['jazz'], has_audio: true, tvr: true, ai_tool: 'suno' });
  // Without a size the picture is 100 pixels square, and with `s=l` it is as large as the source
  // allows, here 700.
  const sizes = ['', '&s=l'].map(async (size) => {
    const { bytes } = await admin.artist.get(`/i/${live!['id']}?v=${live!['img_v']}${size}`);
    const { width, height } = await sharp(bytes).metadata();
    return [width, height];
  });
  expect(await Promise.all(sizes)).toEqual([
    [100, 100],
    [700, 700],
  ]);
  // The LRC lines come back as SRT. LRC has no end times, so `Hello` runs from 1.000 to 3.450, 50
  // ms before `World` starts at 3.500.
  expect((await admin.artist.get(`/l/${live!['id']}`)).text).toContain('00:00:01,000 --> 00:00:03,450\nHello');
  await soon(() => JSON.stringify(admin.service.snapshot())).toContain('Song (Live)');
  // The next time nobody asks for the rights again.
  await choose(page, [song('Song(po,,en).mp3')]);
  // The genre select is missing for another reason: `po` in the name already gives one.
  expect(await page.locator('#upload-form :is(select, [name=rights])').count()).toBe(0);
});

test('what is damaged says so in its row, and the others go on', async () => {
  const { page } = await openSongs();
  // Counted first, so that the check below holds however many songs the site has by now.
  const before = (await stored()).length;
  const picture = await sharp({ create: { width: 9, height: 9, channels: 3, background: '#7a5' } })
    .png()
    .toBuffer();
  // A tone of 440 Hz at half strength on the left and silence on the right, so that swapped or
  // mixed channels would show.
  const valueAt = (time: number, channel: number) => (channel ? 0 : 0.5 * Math.sin(2 * Math.PI * 440 * time));
  // The lengths sit close to the limits. 29.4 seconds round to 29 and are refused, while 29.5
  // round to 30 and pass. 400 seconds at 320 kbps are 16,000,000 bytes, over the 15,728,640
  // allowed, and `large.mp3` is a single byte over. `sound.wav` names no data length, so its
  // samples run to the end of the file.
  await choose(page, [
    song('cut.wav', wave({ seconds: 40 }).subarray(0, 30)),
    song('float.wav', wave({ seconds: 40, code: 3, bits: 32 })),
    song('nothing.wav', wave({ seconds: 0 })),
    song('short.wav', wave({ seconds: 29.4 })),
    song('long.wav', wave({ seconds: 400 })),
    song('picture.mp3', picture),
    song('large.mp3', Buffer.alloc(15 * 1024 * 1024 + 1)),
    song(
      'sound.wav',
      wave({ seconds: 29.5, rate: 48_000, bits: 24, channels: 2, extensible: true, dataSize: 0, valueAt }),
    ),
  ]);
  await send(page);
  await notice(page, 'Uploaded 1 songs.');
  // Failed songs keep their rows in the order they were chosen, and the row of the one that got
  // through is gone.
  expect(await rows(page)).toEqual([
    "cut cut.wav: this WAV format can't be converted. Please export it as MP3 and upload that.",
    "float float.wav: this WAV format can't be converted. Please export it as MP3 and upload that.",
    'nothing nothing.wav: length must be 30 seconds to 15 minutes.',
    'short short.wav: length must be 30 seconds to 15 minutes.',
    'long long.wav: as a 320kbps MP3 it would be over 15 MB (songs longer than about 6½ minutes). Please export a shorter version or an MP3.',
    'picture picture.mp3: could not read the length of this file.',
    'large large.mp3: larger than 15 MB.',
  ]);
  const songs = await stored();
  expect(songs).toHaveLength(before + 1);
  const sound = songs.find(({ title }) => title === 'sound');
  expect(sound).toMatchObject({ duration: 30, type: 'audio/mpeg' });
  // The page's own decoder hears the tone on the left alone, at the rate that it was recorded in.
  const heard = await page.evaluate(async (id) => {
    // Decoding resamples to the rate of the context, so at 48,000 the indexes 48,000 to 96,000 are
    // exactly the second second, clear of the edges of the song.
    const context = new OfflineAudioContext(2, 1, 48_000);
    const audio = await context.decodeAudioData(await (await fetch(`/a/${id}`)).arrayBuffer());
    const peak = (channel: number) => Math.max(...audio.getChannelData(channel).subarray(48_000, 96_000));
    const left = audio.getChannelData(0).subarray(48_000, 96_000);
    // Each step from below zero to zero or above counts as one wave, so a full second of the tone
    // gives 440. A wrong rate would change the number.
    const waves = left.filter((value, at) => value >= 0 && left[at - 1]! < 0).length;
    return { seconds: audio.duration, waves, left: peak(0), right: peak(1) };
  }, String(sound!['id']));
  expect(heard).toEqual({
    seconds: expect.closeTo(29.5, 0),
    waves: 440,
    left: expect.closeTo(0.5, 1),
    right: expect.closeTo(0, 1),
  });

  await page.locator('[data-act=up-x]').first().click();
  expect(await rows(page)).toHaveLength(6);
});

test('a session that ends in the middle stops the songs, and they go on after the login', async () => {
  const { page, sent } = await openSongs();
  const before = (await stored()).length;
  // The request being handled is already in `sent`, so a count of 2 means that the second song is
  // on its way. It is held back until the total speaks of 4 songs, and only then do the cookies
  // go.
  await page.route('**/audio?defer=1', async (route) => {
    // The first song gets through. With the second one the session is over, once another has joined them.
    if (sent.filter((one) => one.startsWith('PUT audio')).length === 2) {
      await soon(() => page.locator('.stu-total b').textContent()).toMatch(/ of 4 · \d+%$/);
      await page.context().clearCookies();
    }
    // The intercepted request still carries the cookie it set out with. The current ones replace
    // it, or clearing them would not touch this request.
    await route.continue({ headers: { ...(await route.request().allHeaders()), ...(await cookies(page)) } });
  });
  await choose(
    page,
    ['One', 'Two', 'Three'].map((name) => song(`${name}(po,,en).mp3`)),
  );
  await send(page);
  await choose(page, [song('Four(po,,en).mp3')]);
  await send(page);
  await page.locator('#login[open]').waitFor();
  expect(await page.locator('#login-msg').textContent()).toBe('Please log in again.');
  await page.fill('#login-email', 'mia@example.com');
  await page.fill('#login-pw', 'abc123');
  await page.click('#login-submit');
  // `One` was through before the session ended. The other three wait with the same message, and
  // one click takes them all up again.
  await soon(() => rows(page)).toEqual(['Two', 'Three', 'Four'].map((name) => `${name} Please log in again.`));
  await page.click('[data-act=up-again]');
  await notice(page, 'Uploaded 3 songs.');
  // New songs stand at the front of the list, so cutting off the old ones leaves this test's. It
  // needs `before` above 0, since `slice(0, -0)` is empty.
  const songs = (await stored()).slice(0, -before);
  expect(songs.map(({ title }) => title).sort()).toEqual(['Four', 'One', 'Three', 'Two']);
  expect(songs.every((one) => one['has_audio'])).toBe(true);
  expect(sent.filter((one) => one === 'POST commit')).toHaveLength(1);
});

test('songs that met a dead connection go on from where they were', async () => {
  const { page, sent } = await openSongs();
  // Only the first audio request is cut, so `Gone` fails and `Back` gets through in the same
  // batch.
  await page.route('**/audio?defer=1', (route) => route.abort(), { times: 1 });
  await choose(
    page,
    ['Gone', 'Back'].map((name) => song(`${name}(po,,en).mp3`)),
  );
  await send(page);
  await notice(page, 'Uploaded 1 songs.');
  expect(await rows(page)).toEqual(['Gone Network error. Check your connection and try again.']);
  await page.click('[data-act=up-again]');
  await soon(() => rows(page)).toEqual([]);
  await soon(async () => (await stored()).find(({ title }) => title === 'Gone')?.['has_audio']).toBe(true);
  // One track for each song: the second try for `Gone` sends its audio to the track it already has
  // instead of creating another.
  expect(sent.filter((one) => one.startsWith('POST tracks'))).toHaveLength(2);
});

async function cookies(page: Page): Promise<{ cookie: string }> {
  const all = await page.context().cookies();
  return { cookie: all.map(({ name, value }) => `${name}=${value}`).join('; ') };
}

test('the table of title codes is asked for again after a failure', async () => {
  // The route is set before the page opens, so it catches the request made on loading. Choosing a
  // file then has to ask again, or the codes in the name would stay unread.
  const { page } = await openSongs((page) => page.route('**/title-codes.json', (route) => route.abort(), { times: 1 }));
  await choose(page, [song('Song(po dp,lo,en).mp3')]);
  expect((await page.locator('.stu-uplist li').allTextContents()).map(tidy)).toEqual([
    'SongPop · Dream pop / Lonely / English',
  ]);
});

test('other editions of the server get the audio in parts or straight into their storage', async () => {
  const parts: string[] = [];
  const sizes: number[] = [];
  // Read anew at each answer of `ui`, so a new value takes effect with the next load of the page.
  let edition: object = { upload_chunk: 100_000 };
  const { page } = await openSongs(async (page) => {
    await page.route('**/api/admin/ui', async (route) => {
      const answer = await route.fetch();
      await route.fulfill({ response: answer, json: { ...(await answer.json()), ...edition } });
    });
    // The parts are answered here and never reach the server, so only their queries and sizes are
    // checked.
    await page.route('**/audio?*', async (route) => {
      parts.push(new URL(route.request().url()).search);
      sizes.push(route.request().postDataBuffer()?.length ?? 0);
      await route.fulfill({ json: { ok: true } });
    });
  });
  await choose(page, [song('Parts(po,,en).mp3')]);
  await send(page);
  await notice(page, 'Uploaded 1 songs.');
  // The id is made by the page, so it is taken from the first part. All three must carry the same
  // one.
  const upload = /upload=([a-z0-9]{16})$/.exec(parts[0]!)![1];
  expect(parts).toEqual(
    [0, 1, 2].map((part) => `?defer=1&part=${part}&parts=3&size=${minute.length}&upload=${upload}`),
  );
  expect(sizes).toEqual([100_000, 100_000, minute.length - 200_000]);

  edition = { storage: 'r2' };
  await page.route('**/upload-url', (route) => {
    expect(route.request().postDataJSON()).toEqual({ type: 'audio/mpeg', size: minute.length });
    return route.fulfill({ json: { url: '/storage', type: 'audio/x', key: 'k1' } });
  });
  await page.route('**/storage', (route) => route.fulfill({ status: 403 }));
  // The reload fetches the changed edition, and it also brings back the original `setTimeout`,
  // hence the next line.
  await page.reload();
  await page.evaluate(withoutPauses);
  await choose(page, [song('Direct(po,,en).mp3')]);
  await send(page);
  await soon(() => rows(page)).toEqual([
    "Direct Could not upload to your R2 bucket. Check the bucket's CORS setting (INSTALL.md) and try again.",
  ]);
});

test('an owner who has yet to verify the address is asked to, once', async () => {
  const { page, sent } = await openSongs();
  const member = admin.service.addMember({ email: 'mia@example.com', verified: false });
  await admin.site.bucket.delete('meta/owner_ok');
  const asked: string[] = [];
  // The first question is dismissed and the second accepted. The handler reads this when the
  // dialog opens, so it must be set before `upload` runs.
  let agrees = false;
  page.on('dialog', (dialog) => {
    asked.push(dialog.message().split('\n')[0]!);
    return agrees ? dialog.accept() : dialog.dismiss();
  });
  const upload = async () => {
    await choose(page, [song('Verified(po,,en).mp3')]);
    await send(page);
  };
  await upload();
  await soon(() => asked.length).toBe(1);
  agrees = true;
  await upload();
  await notice(page, 'Sent to mia@example.com. Please check your inbox.');
  // Neither attempt may have created a track, whichever way the question was answered.
  expect(sent.filter((one) => one.includes('tracks'))).toEqual([]);
  member.verified = true;
  await upload();
  await notice(page, 'Uploaded 1 songs.');
  // Two questions for three uploads: once the member is verified, the third goes through without
  // one.
  expect(asked).toEqual(Array(2).fill('Verify your email once to upload songs'));
});
