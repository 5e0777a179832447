/// <reference types="node" />
// A newer version of an artist's site, in the running player: asked about once, offered from then on, brought to the site,
// and taken back when it doesn't answer.
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { addSong } from '../../../../local/site/seed.ts';
import type { Bridge } from '../../bridge/table.ts';
import { ACCOUNT, TOKEN } from '../../sitemake/fixture.ts';
import { ANN, type Artist, artistAtWork, NEW, OLD } from '../../testing/artist.ts';

declare const tvr: Bridge;

vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 });

const SCRIPT = `PUT /client/v4/accounts/${ACCOUNT}/workers/scripts/tvr-sites`;
/** The question comes so many ms after the member is known. */
const ASKED = 1500;

let artist: Artist;
let says: Artist['says'];

beforeAll(async () => {
  artist = await artistAtWork();
  await artist.start();
  ({ says } = artist);
  await artist.signIn();
  const wish = { token: TOKEN, title: 'Wind Song', ...ANN, handle: 'wind-song' };
  expect(await artist.page.evaluate((wish) => tvr.sitemake.make(wish), wish)).toMatchObject({ ok: true });
});
afterAll(() => artist?.close());

test('a new version is asked about once, and the list of channels goes on offering it', async () => {
  artist.announce();
  await artist.restart();
  await says('dialog', `Now ${OLD} → new ${NEW}`);
  await says('dialog', 'Please update — this version is important.');
  await artist.page.click('dialog [data-dlg=no]');

  // Declining must outlast a restart, so the player starts again with the same version still
  // announced.
  await artist.restart();
  const { page } = artist;
  await page.waitFor('[data-act=acct-menu]');
  // That no dialog comes can only be seen after the moment it would have come, hence the wait of
  // 1500 ms before looking.
  await page.evaluate(async (ms) => {
    await new Promise((resolve) => setTimeout(resolve, ms));
    await tvr.siteUpd.state();
  }, ASKED);
  await page.click('#menu [data-open=studio]');
  await page.waitFor('.su-card [data-su=run]');
  expect(await page.evaluate(() => [...document.querySelectorAll('dialog')].map((one) => one.textContent))).toEqual([]);
});

test('the update changes what is new, and keeps songs and secrets', async () => {
  const { cloudflare, page } = artist;
  await addSong(await artist.admin('wind-song'));
  const script = cloudflare.space().scripts.get('tvr-sites')!;
  // Put on the existing version by hand, so that the update has a secret to carry over to the
  // version it uploads.
  script.versions[0]!.secrets['MINE'] = 'kept';
  await page.evaluate(() => {
    const shown: string[] = [];
    Object.assign(window, { shown });
    // Steps can pass faster than a test could poll for them, so every change of the page is
    // watched, and a text is noted only when it differs from the last one.
    new MutationObserver(() => {
      const step = document.querySelector('.su-step')?.textContent;
      if (step && step !== shown.at(-1)) shown.push(step);
    }).observe(document.body, { childList: true, subtree: true });
  });
  const before = cloudflare.requests.length;
  // Counting starts before the click, or a quick upload could be missed: with one call so far,
  // this waits for the second.
  const uploaded = cloudflare.until(SCRIPT, cloudflare.calls(SCRIPT).length + 1);
  await page.click('.su-card [data-su=run]');
  await uploaded;
  cloudflare.troubles.opening = { status: 522, times: 2 };
  await says('dialog', `Your channel is now on ${NEW}.`);
  // The last text noted is left out of the comparison; the seven before it must come in exactly
  // this order.
  expect(await page.evaluate(() => (window as unknown as { shown: string[] }).shown.slice(0, -1))).toEqual([
    'Downloading the new version',
    'Checking the files',
    'Noting the current version',
    'Uploading site files',
    'Uploading the program',
    'Checking the new version',
    'Done',
  ]);
  const sent = cloudflare.requests.slice(before).filter(({ path }) => path.endsWith('/workers/assets/upload'));
  // One request holding one file part: unchanged site files must not be sent again.
  expect(sent.map(({ body }) => body.match(/; filename="/g)?.length)).toEqual([1]);
  // Looked up through the deployment, since the secret has to be on the version that is being
  // served.
  const live = script.versions.find(({ id }) => id === script.deployments[0]!.versions[0]!.version_id)!;
  expect(live.secrets).toMatchObject({ MINE: 'kept' });
  const { json } = await (await artist.admin('wind-song')).get('/api/admin/state');
  expect(json.tracks).toHaveLength(1);
  await page.click('dialog button');
  await says('.su-card', 'Up to date');
});

test('a version that does not answer is taken back, and said so only when it was', async () => {
  const { cloudflare, page } = artist;
  const silent = 'export default { fetch: () => new Response("", { status: 500 }) };';
  artist.release('3.71.0', 'worker.js', silent).announce();
  await page.evaluate(async () => void (await tvr.refresh()));
  for (const [refused, said] of [
    [true, "Can't reach your channel right now."],
    [false, 'we put the previous version back. Your channel works as before.'],
  ] as const) {
    cloudflare.troubles.rollbackRefused = refused;
    // The list learns of the version with the next start.
    await page.evaluate((account) => {
      // The button stands in the document while it is clicked, so that the click can bubble to
      // listeners further up; dispatch is synchronous, so it can go right after.
      const button = Object.assign(document.createElement('button'), { id: 'again' });
      Object.assign(button.dataset, { su: 'run', acc: account });
      document.body.append(button);
      button.click();
      button.remove();
    }, ACCOUNT);
    await says('dialog', said);
    // Closed before the next round, which has to find its own dialog.
    await page.click('dialog button');
  }
});
