/*
 * Runs the soft light of a song's view in a real browser, from an uploaded cover to the colours
 * that come out. The setup opens a test site with one song and gives it a cover that is red on the
 * left and blue on the right. The test then opens the song, reads the picture out of the view's
 * `--tvr-art` and samples it at three places.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, test } from 'vitest';
import { expectOk } from '../../../../../local/site/seed.ts';
import { leaveTab } from '../../../../../local/tabs.ts';
import { openTestSite, soon, type TestSite } from '../testing/testsite.ts';

/** Left and right. */
const SIDES = ['#ff0000', '#0000ff'];

let site: TestSite;
beforeAll(async () => {
  site = await openTestSite([{ title: 'Dawn', seconds: 1 }]);
  const half = (background: string) => sharp({ create: { width: 50, height: 100, channels: 3, background } });
  const [left, right] = await Promise.all(SIDES.map((side) => half(side).png().toBuffer()));
  // One red half stretched to 100 by 100 serves as the ground for both halves. Lossless, so that
  // compression doesn't mix the colours at the edge before the page does.
  const cover = await half(SIDES[0]!)
    .resize(100, 100)
    .composite([
      { input: left!, left: 0, top: 0 },
      { input: right!, left: 50, top: 0 },
    ])
    .webp({ lossless: true })
    .toBuffer();
  const path = `/api/admin/tracks/${site.songs.get('Dawn')}/image`;
  expectOk(await site.artist.ask('PUT', path, cover, { 'content-type': 'image/webp' }));
});
afterAll(() => site?.close());

test('the light behind a song has the colours of its cover, going over into each other', async () => {
  const page = await site.open(`/song/${site.songs.get('Dawn')}`);
  // Gives an empty list as long as no song view is marked `is-soft` or its style holds no picture,
  // so the check can't pass before the light is there.
  const light = () =>
    page.locator('.tvr-view-song.is-soft').evaluateAll(async ([view]) => {
      const address = /url\("(.*)"\)/.exec(
        (view as HTMLElement | undefined)?.style.getPropertyValue('--tvr-art') ?? '',
      );
      if (!address) return [];
      const picture = new Image();
      picture.src = address[1]!;
      await picture.decode();
      const canvas = new OffscreenCanvas(picture.width, 1).getContext('2d')!;
      canvas.drawImage(picture, 0, 0);
      return [0.1, 0.5, 0.9].map((x) => {
        // The canvas is one pixel high, so only the top row is read. With a picture 96 wide, the
        // samples lie at 9, 48 and 86.
        const [red, , blue] = canvas.getImageData(Math.floor(picture.width * x), 0, 1, 1).data;
        // A colour counts as pure only at more than twice the other: red 200 with blue 90 is
        // `red`, with blue 120 `both`.
        return red! > 2 * blue! ? 'red' : blue! > 2 * red! ? 'blue' : 'both';
      });
    });
  await soon(light).toEqual(['red', 'both', 'blue']);
  await leaveTab(page);
});
