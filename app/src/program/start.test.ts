import { existsSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Service, startService } from '../../../local/service/index.ts';
import { type Player, type PlayerOptions, startPlayer } from '../../../shell/driver.ts';
import type { Bridge } from '../bridge/table.ts';
import { buildWithJob, lastRecords, logOf, newFolder, stored } from '../testing/program.ts';

declare const tvr: Bridge;

const root = newFolder();
// Neither the folder nor the one above it exists yet.
const dataDir = join(root, 'fresh/data');
const folders = { appData: join(root, 'roaming'), desktop: join(root, 'desktop') };
const PATIENT = 60_000;
const displays = [{ x: 0, y: 0, width: 1920, height: 1040 }];

let main: string;
let service: Service;
let player: Player;
const start = (more: PlayerOptions = {}) =>
  startPlayer({ main, dataDir, platform: 'win32', displays, folders, env: { TVR_BASE: service.url }, ...more });

const onlyWindow = async () => (await player.windows())[0]!;

beforeAll(async () => {
  service = await startService();
  main = await buildWithJob('start');
  player = await start();
});
afterAll(async () => {
  await player?.kill();
  await service.close();
  for (const path of [root, main]) rmSync(path, { recursive: true, force: true });
});

test('a first start opens the window in the middle of the display', async () => {
  // The first send may end before or after the page has loaded.
  expect(logOf(dataDir).filter((line) => !line.startsWith('outbox'))).toEqual([
    expect.stringMatching(/^start \d+\.\d+\.\d+ win32 \S+$/),
    'window created 1440x900',
    'page loaded',
  ]);
  expect(await onlyWindow()).toMatchObject({ bounds: { x: 240, y: 70, width: 1440, height: 900 }, visible: true });
  expect(await player.trayItems()).toEqual([
    'Open Tavrin Player',
    '-',
    'Play / Pause',
    'Next song',
    '-',
    'Quit Tavrin Player',
  ]);
});

test('nobody else on the computer can read what it keeps', () => {
  const kept = readdirSync(dataDir).filter((name) => /\.(json|log)$/.test(name));
  expect(kept).toContain('start.log');
  for (const name of ['.', ...kept]) expect([name, statSync(join(dataDir, name)).mode & 0o077]).toEqual([name, 0]);
});

test('a folder that can’t be used ends the start with the reason', async () => {
  const file = join(root, 'file');
  writeFileSync(file, '');
  const failed = await startPlayer({ dataDir: join(file, 'data') });
  expect(await failed.exited).toEqual({ code: 1, signal: null });
  expect(await failed.records()).toContainEqual({
    kind: 'error-box',
    title: 'Tavrin Player',
    content: expect.stringMatching(/^Can't start: ENOTDIR.*$/),
  });
});

test('a second start ends itself and brings the window back', async () => {
  await player.minimize();
  const second = await start();
  expect(await second.exited).toEqual({ code: 0, signal: null });
  await vi.waitFor(() => expect(logOf(dataDir)).toContain('second instance'), PATIENT);
  expect(await player.windows()).toMatchObject([{ minimized: false, visible: true, focused: true }]);
});

test('the installer’s run writes two shortcuts and nothing else', async () => {
  const own = join(root, 'installer');
  const run = await start({ dataDir: own, args: ['--tvr-shortcuts=start,desktop,x'] });
  expect(await run.exited).toEqual({ code: 0, signal: null });
  const programs = join(folders.appData, 'Microsoft/Windows/Start Menu/Programs');
  expect(lastRecords(own).filter(({ kind }) => kind === 'shortcut')).toMatchObject(
    [programs, folders.desktop].map((folder) => ({
      path: join(folder, 'Tavrin Player.lnk'),
      operation: 'create',
      options: {
        target: process.execPath,
        appUserModelId: 'com.tavrin.pc',
        description: 'Tavrin Player',
        iconIndex: 0,
      },
    })),
  );
  expect(existsSync(join(own, 'start.log'))).toBe(false);
  expect(await player.windows()).toHaveLength(1);
});

test('the page has no way out but the bridge', async () => {
  const file = join(root, 'song.mp3');
  writeFileSync(file, 'not a page');
  const { url } = await onlyWindow();
  const result = await player.page.evaluate(async (service) => {
    const refused = () => 'refused';
    const inline = document.createElement('script');
    inline.textContent = 'document.title = "taken over"';
    document.body.append(inline);
    const frame = document.createElement('iframe');
    frame.src = `${service}/way-out/frame`;
    const framed = new Promise((done) => frame.addEventListener('load', done));
    document.body.append(frame);
    await framed;
    frame.remove();
    return {
      request: await fetch(`${service}/way-out/request`).catch(refused),
      file: await fetch('file:///etc/passwd').catch(refused),
      script: document.title,
      window: window.open('https://elsewhere.example/new'),
      node: typeof (globalThis as { require?: unknown }).require,
      place: (await navigator.permissions.query({ name: 'geolocation' })).state,
      copied: await navigator.clipboard.writeText('a prompt'),
    };
  }, service.url);
  expect(result).toEqual({
    request: 'refused',
    file: 'refused',
    script: expect.not.stringContaining('taken'),
    window: null,
    node: 'undefined',
    place: 'denied',
    copied: undefined,
  });

  await player.page.dropFile('body', file);
  for (const address of [`file://${file}`, `${url}.html`, 'https://elsewhere.example/go']) {
    await player.page.evaluate((to) => {
      location.href = to;
    }, address);
  }
  await player.page.evaluate(() => tvr.open('mailto:a@b.example'));
  await player.page.evaluate(() => tvr.open('https://elsewhere.example/asked'));
  await vi.waitFor(async () => {
    const opened = (await player.records()).flatMap((entry) => (entry.kind === 'open-external' ? entry.url : []));
    expect(opened.sort()).toEqual(['asked', 'go', 'new'].map((end) => `https://elsewhere.example/${end}`));
  }, PATIENT);
  expect((await player.windows()).map((window) => window.url)).toEqual([url]);
  expect(service.calls('/way-out/*')).toEqual([]);
});

test('a local song and one of an artist site both play, and can be analysed', async () => {
  const song = wav(60);
  writeFileSync(join(dataDir, 'song.wav'), song);
  // The site allows its own pages only.
  const headers = { 'content-type': 'audio/wav', 'access-control-allow-origin': 'https://site.example' };
  service.answer('/a/song', { headers, body: song });
  const heard = await player.page.evaluate(
    (addresses) =>
      Promise.all(
        addresses.map(
          (address) =>
            new Promise((done) => {
              const audio = new Audio();
              audio.crossOrigin = 'anonymous';
              audio.onseeked = () => done([Math.round(audio.duration), audio.currentTime]);
              audio.onerror = () => done(audio.error?.message);
              audio.onloadedmetadata = () => {
                audio.currentTime = 50;
              };
              audio.src = address;
            }),
        ),
      ),
    [`tvrfile://song/${'a'.repeat(20)}.audio`, `${service.url}/a/song`],
  );
  // This site can't send a part of a file, so its song starts at its beginning.
  expect(heard).toEqual([
    [60, 50],
    [60, 0],
  ]);
});

test('a minimised page knows that nobody sees it, and plays on', async () => {
  await player.minimize();
  await player.page.waitFor(() => document.visibilityState === 'hidden');
  const heard = await player.page.evaluate(
    async (address) => {
      const audio = new Audio();
      audio.src = address;
      await audio.play();
      await new Promise<void>((done) => {
        audio.ontimeupdate = () => audio.currentTime > 0.5 && done();
      });
      audio.pause();
      return document.visibilityState;
    },
    `tvrfile://song/${'a'.repeat(20)}.audio`,
  );
  expect(heard).toBe('hidden');
  await player.restore();
  await player.page.waitFor(() => document.visibilityState === 'visible');
});

test('settings are there at once, and folders are opened but never files', async () => {
  const file = join(root, 'program.exe');
  const folder = join(root, 'new/folder');
  writeFileSync(file, '');
  const answers = await player.page.evaluate(
    async (paths) => {
      await tvr.setSettings({ lang: 'ko', seen: { home: true } });
      const opened = await Promise.all(paths.map((path) => tvr.openDir(path)));
      return { lang: tvr.settingsSync().lang, seen: tvr.settingsSync().seen, opened };
    },
    [file, folder, 'relative'],
  );
  expect(answers).toEqual({ lang: 'ko', seen: { home: true }, opened: [false, true, false] });
  const opened = (await player.records()).filter(({ kind }) => kind === 'open-path');
  expect(opened).toEqual([{ kind: 'open-path', path: folder }]);
  expect((await player.trayItems())[0]).toBe('Tavrin Player 열기');
});

test('a new place is remembered, that of a minimised window is not', async () => {
  await player.page.resize(1200, 800);
  await vi.waitFor(
    () => expect(stored(dataDir, 'window.json')).toMatchObject({ w: 1200, h: 800, max: false }),
    PATIENT,
  );
  await Promise.all([player.page.resize(1100, 700), player.minimize()]);
  await player.closeAsUser();
  await player.exited;
  expect(stored(dataDir, 'window.json')).toMatchObject({ w: 1200, h: 800 });
});

test('after a crash, with damaged files and a full disk, it starts where it was', async () => {
  const dataDir = newFolder();
  const file = (name: string) => join(dataDir, name);
  const again = () =>
    startPlayer({ dataDir, displays: [displays[0]!, { ...displays[0]!, x: 1920 }], env: { TVR_BASE: service.url } });
  const damaged = {
    'settings.json': '{"lang":"k',
    'outbox.json': 'null',
    'catalog-v1.json': '[]',
    'catalog-meta.json': '',
  };
  for (const [name, text] of Object.entries(damaged)) writeFileSync(file(name), text);
  writeFileSync(file('window.json'), JSON.stringify({ x: 3500, y: 100, w: 1200, h: 800 }));
  const crashed = await again();
  await crashed.kill();

  for (const name of ['settings.json', 'window.json']) symlinkSync('/dev/full', file(`${name}.tmp`));
  const player = await again();
  expect(await player.windows()).toMatchObject([{ bounds: { x: 2640, y: 100, width: 1200, height: 800 } }]);
  const answers = await player.page.evaluate(async () => [
    await tvr.setSettings({ lang: 'ko' }).catch(String),
    tvr.settingsSync().lang,
    (await tvr.snapshot()).data!.length > 0,
    await tvr.toTray(),
  ]);
  expect(answers).toEqual([expect.stringContaining('ENOSPC'), 'ko', true, true]);
  await player.closeAsUser();
  expect(await player.exited).toMatchObject({ code: 0 });
  expect(readFileSync(file('settings.json'), 'utf8')).toBe(damaged['settings.json']);
  expect(stored(dataDir, 'window.json')).toMatchObject({ x: 3500 });
  expect(existsSync(file('error.log'))).toBe(false);
  rmSync(dataDir, { recursive: true });
});

/** Silence, in 8-bit samples. */
function wav(seconds: number): Buffer {
  const rate = 8000;
  const head = Buffer.alloc(44);
  head.write('RIFF    WAVEfmt ');
  head.writeUInt32LE(36 + seconds * rate, 4);
  for (const [at, value] of Object.entries({ 16: 16, 24: rate, 28: rate, 40: seconds * rate })) {
    head.writeUInt32LE(value, Number(at));
  }
  for (const [at, value] of Object.entries({ 20: 1, 22: 1, 32: 1, 34: 8 })) head.writeUInt16LE(value, Number(at));
  head.write('data', 36);
  return Buffer.concat([head, Buffer.alloc(seconds * rate, 128)]);
}
