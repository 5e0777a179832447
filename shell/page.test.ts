// Pages, windows and requests, in one running program.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { Player } from './driver.ts';
import { fixture, inMain, lines, sound, website } from './fixture/world.ts';

/**
 * Checks the program from both its ends: player.page.evaluate runs code in the page, where bridge
 * exists, and inMain runs it in the main process. Such code takes its values as arguments, because
 * the variables of a test do not reach it. Most tests share one player, so what one leaves behind,
 * such as a rule or a listener, is still there for the next; just the site's list of requests and
 * the player's output are emptied in between. Other settings need a program of their own, as two
 * of the tests start.
 */
declare const bridge: {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  sync(channel: string, ...args: unknown[]): unknown;
  pathOf(file: File): string;
};

let world: Awaited<ReturnType<typeof fixture>>;
let site: Awaited<ReturnType<typeof website>>;
let player: Player;
let web: string;

beforeAll(async () => {
  [world, site] = await Promise.all([fixture(), website()]);
  ({ web } = site);
  const dataDir = world.newFolder();
  // 600 seconds of sound, the length that the test of the own scheme expects.
  writeFileSync(join(dataDir, 'sound.wav'), sound(600));
  // Later tests rely on these values: a maximized window fills the 1600x860, names under
  // cloudflare lead to the local site, and platform, language and country are read back.
  player = await world.start({
    dataDir,
    displays: [{ x: 0, y: 0, width: 1600, height: 860 }],
    doubles: { cloudflare: web },
    platform: 'win32',
    locale: 'ko-KR',
    country: 'ZZ',
  });
});
beforeEach(() => {
  // Emptied in place, because the site and the player hold on to these same lists and go on
  // filling them.
  site.asked.length = 0;
  player.output.length = 0;
});
afterAll(async () => {
  await world.end();
  site.close();
});

test('a page asks the main process, at once or later, and gets what was sent', async () => {
  const values = await player.page.evaluate(async () => {
    // Values that JSON would lose or change, and a text whose line separator, backslash and quote
    // would break a script into which they were pasted.
    const sent = [new Date(5), new Uint8Array([1, 2]), new Map([['a', 1]]), { deep: [null, 'ü\u2028\\"'] }];
    // Compared within the page, so that the result does not hang on how evaluate itself carries
    // undefined.
    const [missing] = bridge.sync('sync', undefined) as unknown[];
    const failure = await bridge.invoke('run', '() => { throw new TypeError("no such song") }').catch(String);
    // A function cannot be cloned. The expected text lacks the prefix that answer() puts before
    // its failures, so this refusal does not come from there.
    const refused = await bridge.invoke('echo', () => {}).catch(String);
    const unanswered = await bridge.invoke('nobody').catch(String);
    return {
      missing: missing === undefined,
      back: await bridge.invoke('echo', ...sent),
      sync: bridge.sync('sync', ...sent),
      failure,
      refused,
      unanswered,
    };
  });
  // Built a second time, since the first list lived in the page.
  const sent = [new Date(5), new Uint8Array([1, 2]), new Map([['a', 1]]), { deep: [null, 'ü\u2028\\"'] }];
  expect(values).toEqual({
    missing: true,
    back: sent,
    sync: sent,
    failure: "Error: Error invoking remote method 'run': TypeError: no such song",
    refused: 'Error: An object could not be cloned.',
    unanswered: "Error: Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
  });

  // Events arrive in their order, also behind a text and bytes as long as a catalog.
  const pushed = player.page.evaluate(`new Promise((resolve) => {
    const got = [];
    bridge.on('news', (long, more) => got.push([long.length, long.at(-1), more]) === 4 && resolve(got));
  })`);
  // The page's script was sent first and is awaited last: its listener must be there before the
  // messages, and its promise resolves with the fourth.
  await inMain(player, ({ BrowserWindow }) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!;
    // The short parts would overtake the long ones if size changed the way a message takes. In
    // UTF-8 the 300,000 letters are 600,000 bytes.
    const long = ['a', 'ü'.repeat(300_000), new Uint8Array(300_000).fill(7), 'bc'];
    for (const part of long) webContents.send('news', part, 1);
  });
  expect(await pushed).toEqual([
    [1, 'a', 1],
    [300_000, 'ü', 1],
    [300_000, 7, 1],
    [2, 'c', 1],
  ]);
});

test('the window takes the title of its page, which looks like one of an ordinary browser', async () => {
  const titles = () =>
    inMain(player, ({ BrowserWindow }) => {
      const [window] = BrowserWindow.getAllWindows();
      return [window!.getTitle(), window!.webContents.getTitle()];
    });
  expect(await titles()).toEqual([
    await player.page.evaluate('document.title'),
    await player.page.evaluate('document.title'),
  ]);
  await player.page.evaluate('document.title = "Song – Artist"');
  // The title reaches the window some time after the script has returned, hence the poll.
  await expect.poll(titles).toEqual(['Song – Artist', 'Song – Artist']);
  // The space before Chrome matters: 'HeadlessChrome/' would not match.
  expect(await player.page.evaluate('navigator.userAgent')).toMatch(/ Chrome\/\d/);
});

test('only files that the user chose or dropped have a path', async () => {
  // The ü shows that a path outside ASCII survives the way.
  const file = join(world.folder, 'söng.txt');
  writeFileSync(file, 'la');
  await player.page.pickFile('#file', file);
  // The 0 at the end is the script's value. Without it evaluate would wait for the promise, which
  // the drop further down resolves.
  await player.page.evaluate(`window.dropped = new Promise((resolve) => {
    document.ondragover = (event) => event.preventDefault();
    document.ondrop = (event) => { document.ondrop = null; event.preventDefault(); resolve(bridge.pathOf(event.dataTransfer.files[0])); };
  }); 0`);
  await player.page.dropFile('h1', file);
  // The third file has the name and content of the real one but was made by a script, so it gets
  // no path.
  expect(
    await player.page.evaluate(async () => [
      bridge.pathOf((document.querySelector('#file') as HTMLInputElement).files![0]!),
      await (window as unknown as { dropped: Promise<string> }).dropped,
      bridge.pathOf(new File(['la'], 'söng.txt')),
    ]),
  ).toEqual([file, file, '']);
});

test('sound of an own scheme has a length, can be sought and analysed; the address stays as it was set', async () => {
  const heard = await player.page.evaluate(async () => {
    const audio = new Audio();
    // Web Audio gives out silence for media of another origin unless they were asked for in this
    // mode and the answer allows it; the loop below would then find no level.
    audio.crossOrigin = 'anonymous';
    audio.src = 'tvrfile://song/a.audio';
    await new Promise((resolve, reject) => {
      audio.onloadedmetadata = resolve;
      audio.onerror = () => reject(new Error(audio.error?.message));
    });
    // Near the end of the 600 seconds, so that a jump is needed rather than plain reading on.
    audio.currentTime = 550;
    const context = new AudioContext();
    const analyser = context.createAnalyser();
    context.createMediaElementSource(audio).connect(analyser).connect(context.destination);
    await context.resume();
    await audio.play();
    const levels = new Uint8Array(analyser.frequencyBinCount);
    // Waits for the first frequency with a level above 0. Silence would keep it going until the
    // test runs out of time.
    while (!levels.some(Boolean)) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      analyser.getByteFrequencyData(levels);
    }
    return { length: audio.duration, later: audio.currentTime >= 550, src: audio.src, current: audio.currentSrc };
  });
  expect(heard).toEqual({
    length: 600,
    later: true,
    src: 'tvrfile://song/a.audio',
    current: 'tvrfile://song/a.audio',
  });
  // The part in between was never read.
  expect(lines(player).filter((line) => line.startsWith('range')).length).toBeGreaterThan(1);
  expect(
    await player.page.evaluate(async () => {
      // A missing song has to end in the element's error event. Code 4 is
      // MEDIA_ERR_SRC_NOT_SUPPORTED.
      const audio = new Audio('tvrfile://song/none.audio');
      return new Promise((resolve) => {
        audio.onerror = () => resolve(audio.error?.code);
      });
    }),
  ).toBe(4);
});

test('a page never leaves its document or opens a window unless the program lets it', async () => {
  await inMain(player, ({ BrowserWindow, shell }) => {
    const { webContents } = BrowserWindow.getAllWindows()[0]!;
    // openExternal leaves a record with its url, so 'go' and 'open' tell afterwards which of the
    // two ways an address took.
    webContents.on('will-navigate', (event, url) => {
      event.preventDefault();
      shell.openExternal(`go ${url}`);
    });
    webContents.setWindowOpenHandler(({ url }) => {
      shell.openExternal(`open ${url}`);
      return { action: 'deny' };
    });
  });
  const { page } = player;
  // A variable of the document would be lost with it, so finding it at the end proves that the
  // page was neither left nor loaded again.
  await page.evaluate('window.here = true');
  await page.evaluate(`document.querySelector('#away').href = ${JSON.stringify(`${web}/page`)}`);
  await page.click('#away');
  await page.evaluate(`document.querySelector('#new').href = ${JSON.stringify(`${web}/new`)}`);
  await page.click('#new');
  await page.evaluate(`window.open(${JSON.stringify(`${web}/script`)}); 0`);
  const file = join(world.folder, 'dropped.html');
  writeFileSync(file, 'dropped');
  // A browser opens a dropped file that the page does not take. The expected records show it
  // coming as a window to open, not as a navigation.
  await page.dropFile('h1', file);
  const opened = async () => (await player.records()).flatMap((record) => ('url' in record ? record.url : []));
  await expect.poll(opened).toEqual([`go ${web}/page`, `open ${web}/new`, `open ${web}/script`, `open file://${file}`]);
  expect(await page.evaluate('[here, location.pathname.split("/").pop()]')).toEqual([true, 'page.html']);
  // The refusals come before any request: the site was asked for none of the three addresses.
  expect(site.asked).toEqual([]);
  expect(await player.windows()).toHaveLength(1);
});

test('rules of the main partition: frames that are refused never load, media answers get the header', async () => {
  await inMain(
    player,
    ({ session }, web) => {
      const { webRequest } = session.defaultSession;
      const urls = ['http://*/*', 'https://*/*'];
      // Applies to documents of frames alone. Whatever a permitted frame loads for itself is of
      // another type and passes.
      webRequest.onBeforeRequest({ urls, types: ['subFrame'] }, ({ url }, answer) =>
        answer({ cancel: !url.startsWith(`${web}/play/`) }),
      );
      webRequest.onHeadersReceived({ urls, types: ['media'] }, ({ responseHeaders = {} }, answer) => {
        // Names keep the spelling of the server, so the old entry has to go first. Two values for
        // this header would fail the browser's check.
        delete responseHeaders['access-control-allow-origin'];
        answer({ responseHeaders: { ...responseHeaders, 'Access-Control-Allow-Origin': ['*'] } });
      });
    },
    web,
  );
  const { page } = player;
  await page.evaluate(async (web) => {
    for (const path of ['/play/game', '/index']) {
      const frame = document.createElement('iframe');
      frame.sandbox.add('allow-scripts');
      frame.src = web + path;
      document.body.append(frame);
      // Both frames report a load, also the refused one, so the same wait serves for the two and
      // keeps their requests in order.
      await new Promise((resolve) => {
        frame.onload = resolve;
      });
    }
  }, web);
  // '/play/picture' comes from the game's own document, while '/index' never got as far as the
  // server.
  expect(site.asked).toEqual(['/play/game', '/play/picture']);

  const length = await page.evaluate(async (web) => {
    const audio = new Audio();
    // The site is another origin than the page, so in this mode the sound loads just when its
    // answer carries the header that the rule sets.
    audio.crossOrigin = 'anonymous';
    audio.src = `${web}/sound`;
    return new Promise((resolve) => {
      audio.onloadedmetadata = () => resolve(audio.duration);
      audio.onerror = () => resolve(audio.error?.message);
    });
  }, web);
  expect(length).toBe(1);
});

test('requests of the main process: redirects, compression, failures, and names that a double stands for', async () => {
  // Makes one text of whatever happens, be it an answer, a failure or an abort, so that a table
  // can hold all the cases.
  const ask = (url: string, method = 'GET') =>
    inMain(
      player,
      ({ net }, url, method) =>
        new Promise<string>((resolve) => {
          const call = net.request({ url, method, redirect: 'follow' });
          call.setHeader('X-Own', 'yes');
          call.on('error', (error) => resolve(error.message));
          call.on('abort', () => resolve('aborted'));
          call.on('response', (answer) => {
            // The cookies stand between two spaces: without any the text begins '200  GET', and a
            // list of two is joined to '200 a=1,b=2 '.
            let text = `${answer.statusCode} ${answer.headers['set-cookie'] ?? ''} `;
            answer.on('data', (chunk) => {
              text += chunk;
              // The body of '/never' starts and does not end. Aborting in the midst of it has to
              // be told as 'abort'.
              if (text.endsWith('beginning')) call.abort();
            });
            answer.on('end', () => resolve(text));
          });
          call.end(method === 'POST' ? 'body' : undefined);
        }),
      url,
      method,
    );
  const { host } = new URL(web);
  // The form is sent as a POST and arrives as a GET, with its own header still on it. A double is
  // asked under the name in the address, not its own, and a name with no route fails as unknown.
  const cases: [string, string, string?][] = [
    [`${web}/form`, `200  GET ${host} yes`, 'POST'],
    [`${web}/packed`, '200 a=1,b=2 unpacked'],
    [`${web}/closing`, '200  a new connection', 'POST'],
    [`${web}/never`, 'aborted'],
    ['http://127.0.0.1:9/', 'net::ERR_CONNECTION_REFUSED'],
    ['https://api.cloudflare.com/asked', '200  GET api.cloudflare.com yes'],
    ['https://else.example/', 'net::ERR_NAME_NOT_RESOLVED'],
  ];
  for (const [url, answer, method] of cases) expect(await ask(url, method)).toBe(answer);

  // The page's sounds and pictures take the same way, and it sees the address that it asked for.
  const heard = await player.page.evaluate(async () => {
    // Goes through the page's loads instead of net, yet must reach the same double.
    const audio = new Audio('https://api.cloudflare.com/sound');
    return new Promise((resolve) => {
      audio.onloadedmetadata = () => resolve([audio.duration, audio.currentSrc]);
      audio.onerror = () => resolve(audio.error?.message);
    });
  });
  expect(heard).toEqual([1, 'https://api.cloudflare.com/sound']);
});

test('what the desktop would show is written down and can be answered; secrets are readable with the key alone', async () => {
  // The records go back to the start of the program; what earlier tests left is cut off at this
  // count.
  const before = (await player.records()).length;
  // Answers are laid ready before a dialog opens and used in their order: two files for the first,
  // a refusal for the second.
  await player.answerDialog(['/music/a.mp3', '/music/b.mp3']);
  await player.answerDialog('cancelled');
  const answers = await inMain(
    player,
    async ({ app, BrowserWindow, dialog, Menu, Notification, safeStorage, Tray }) => {
      const tray = new Tray('icon.ico');
      const menu = [{ label: 'Open', click: () => tray.setToolTip('opened') }, { type: 'separator' as const }];
      tray.setContextMenu(Menu.buildFromTemplate(menu));
      new Notification({ title: 'Done', silent: true }).show();
      const [window] = BrowserWindow.getAllWindows();
      // Text outside ASCII, so that the way there and back also tests the encoding. The plain word
      // must not be found in the encrypted bytes.
      const secret = safeStorage.encryptString('geheim 秘密');
      return {
        first: await dialog.showOpenDialog(window!, { properties: ['openFile'] }),
        second: await dialog.showOpenDialog({ properties: ['openDirectory'] }),
        secret: [secret.includes('geheim'), safeStorage.decryptString(secret)],
        system: [process.platform, app.getLocale(), app.getLocaleCountryCode()],
      };
    },
  );
  // The last entry repeats the settings with which the player was started, as the program reads
  // them.
  expect(answers).toEqual({
    first: { canceled: false, filePaths: ['/music/a.mp3', '/music/b.mp3'] },
    second: { canceled: true, filePaths: [] },
    secret: [false, 'geheim 秘密'],
    system: ['win32', 'ko-KR', 'ZZ'],
  });
  expect(await player.page.evaluate('navigator.language')).toMatch(/^ko/);
  expect(await player.trayItems()).toEqual(['Open', '-']);
  await player.clickTray('Open');
  // A dialog opened for a window names it as its parent, and one without has null. The tooltip
  // comes last, because the click on 'Open' set it after all the rest.
  expect((await player.records()).slice(before)).toEqual([
    { kind: 'tray', event: 'made' },
    { kind: 'notification', title: 'Done', body: '', silent: true },
    { kind: 'dialog', type: 'open', options: { properties: ['openFile'] }, parent: 1 },
    { kind: 'dialog', type: 'open', options: { properties: ['openDirectory'] }, parent: null },
    { kind: 'tooltip', text: 'opened' },
  ]);

  // A desktop that offers none of the three. The program can ask about two of them beforehand, but
  // learns of the missing tray from the error alone.
  const bare = await world.start({ encryption: false, tray: false, notifications: false });
  expect(
    await inMain(bare, ({ Notification, safeStorage, Tray }) => {
      const offered = [safeStorage.isEncryptionAvailable(), Notification.isSupported()];
      try {
        new Tray('icon.png');
      } catch (error) {
        return [...offered, String(error)];
      }
      return offered;
    }),
  ).toEqual([false, false, 'Error: Failed to create the tray icon']);
});
test('a window keeps its states and places apart, and tells each change once', async () => {
  // Gives the present size, the normal size and the names of the flags that are on, as in '900x600
  // 900x600 visible focused'.
  const state = async () => {
    const [window] = await player.windows();
    const { bounds, normalBounds, visible, minimized, maximized, focused } = window!;
    const flags = { visible, minimized, maximized, focused };
    const on = Object.entries(flags).flatMap(([name, value]) => (value ? [name] : []));
    return `${bounds.width}x${bounds.height} ${normalBounds.width}x${normalBounds.height} ${on.join(' ')}`;
  };
  const page = () => player.page.evaluate<string>('innerWidth + "x" + innerHeight + " " + document.visibilityState');
  player.output.length = 0;
  await player.maximize();
  await player.minimize();
  // Minimized does not end maximized: both hold at once, the normal size stays 1000x700, and the
  // focus is gone.
  expect(await state()).toBe('1600x860 1000x700 visible minimized maximized');
  await expect.poll(page).toBe('1600x860 hidden');
  // Undoes the minimizing alone, back to the maximized window. It takes the second restore to
  // reach the normal size.
  await player.restore();
  expect(await state()).toBe('1600x860 1000x700 visible maximized focused');
  await player.restore();
  await player.page.resize(900, 600);
  expect(await state()).toBe('900x600 900x600 visible focused');
  await expect.poll(page).toBe('900x600 visible');
  await inMain(player, ({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]!.hide());
  // No flag is on, so the text ends with the space before them.
  expect(await state()).toBe('900x600 900x600 ');
  await expect.poll(page).toBe('900x600 hidden');
  // The second restore is told as 'unmaximize', since that is the state it ended, and the new size
  // adds no line.
  expect(lines(player)).toEqual(['maximize', 'minimize', 'restore', 'unmaximize', 'hide']);

  // Music and its pictures go on in a window that must not slow down.
  const awake = await inMain(player, async ({ BrowserWindow }) => {
    const window = new BrowserWindow({ webPreferences: { backgroundThrottling: false } });
    await window.loadURL('data:text/html,<h1>awake</h1>');
    window.minimize();
    // Here nothing is supposed to change, so there is nothing to poll for; the pause gives a wrong
    // change the time to show.
    await new Promise((resolve) => setTimeout(resolve, 300));
    // A hidden page gets no animation frames, so the answer proves that drawing goes on, besides
    // naming the state.
    return window.webContents.executeJavaScript(
      'new Promise((resolve) => requestAnimationFrame(() => resolve(document.visibilityState)))',
    );
  });
  expect(awake).toBe('visible');
});

test('the main process works in a page: scripts, pictures, and the news of its crash', async () => {
  const seen = await inMain(player, async ({ BrowserWindow }) => {
    // Never shown, and still it has to draw, as the picture taken below needs its full size.
    const window = new BrowserWindow({ width: 300, height: 200, show: false });
    const page = '<title>Drawn</title><body style="background:#123456"><canvas width=8 height=8>';
    await window.loadURL(`data:text/html,${encodeURIComponent(page)}`);
    const { webContents } = window;
    const webp = await webContents.executeJavaScript(
      `new Promise((resolve) => document.querySelector('canvas').toBlob(resolve, 'image/webp')).then((b) => b.bytes())`,
    );
    const picture = await window.capturePage();
    const failure = await webContents.executeJavaScript('nowhere()').catch(String);
    // Listens before the crash is caused, or the news could come too early to be heard.
    const gone = new Promise((resolve) => {
      webContents.on('render-process-gone', (_event, details) => resolve(details.reason));
    });
    // A crashed page may never answer the command, so this is not awaited and its failure is
    // dropped.
    webContents.command('Page.crash').catch(() => {});
    const news = await gone;
    window.destroy();
    // A WebP file carries its name in the bytes 8 to 11, after 'RIFF' and a length.
    return { webp: String.fromCharCode(...(webp as Uint8Array).slice(8, 12)), size: picture.getSize(), failure, news };
  });
  expect(seen).toEqual({
    webp: 'WEBP',
    size: { width: 300, height: 200 },
    failure: expect.stringContaining('nowhere is not defined'),
    news: 'crashed',
  });
});

test('partitions: windows and requests share the cookies, and no other partition sees them', async () => {
  /** What the server reads in the cookie header of a request, and of a window. */
  const request = (partition: string | null) =>
    inMain(
      player,
      ({ net }, url, partition) =>
        new Promise<string>((resolve, reject) => {
          const call = net.request({
            url,
            ...(partition ? { partition, credentials: 'include' } : { credentials: 'omit' }),
          });
          call.on('error', reject);
          call.on('response', (answer) => {
            let text = '';
            answer.on('data', (chunk) => {
              text += chunk;
            });
            // Takes the text of the paragraph, or the whole answer if there is none.
            answer.on('end', () => resolve(/<p>(.*)</.exec(text)?.[1] ?? text));
          });
          call.end();
        }),
      `${web}/read`,
      partition,
    );
  // Signed in by a redirect in a window …
  const shown = await inMain(
    player,
    async ({ BrowserWindow }, web) => {
      const window = new BrowserWindow({ webPreferences: { partition: 'persist:account' } });
      const steps: string[] = [];
      window.webContents.on('will-redirect', (_event, url) => steps.push(url));
      window.webContents.on('did-navigate', (_event, url) => steps.push(url));
      // '/login' leads on to '/in'. The expected steps name that address twice, once for
      // will-redirect and once for did-navigate.
      await window.loadURL(`${web}/login`);
      const text = await window.webContents.executeJavaScript('document.body.textContent');
      window.destroy();
      return { text, steps: steps.map((url) => url.replace(web, '')) };
    },
    web,
  );
  expect(shown).toEqual({ text: 'login=yes', steps: ['/in', '/in'] });
  // … the program's requests are too, and nobody else's.
  expect(await request('persist:account')).toBe('login=yes');
  // Another partition and a request without cookies stand against the first: the login must not
  // show in either.
  expect(await request('persist:other')).toBe('no cookie');
  expect(await request(null)).toBe('no cookie');

  // A cookie that an answer sets reaches the next window.
  const own = await inMain(
    player,
    async ({ BrowserWindow, session }, web) => {
      const { cookies } = session.fromPartition('persist:account');
      // Takes the login away first, so that the window sends the new cookie and nothing else.
      await cookies.remove(web, 'login');
      // expirationDate counts in seconds and Date.now() in milliseconds, hence the division; the
      // cookie lasts 1000 seconds more.
      await cookies.set({ url: web, name: 'own', value: '1', expirationDate: Date.now() / 1000 + 1000 });
      const window = new BrowserWindow({ webPreferences: { partition: 'persist:account' } });
      await window.loadURL(web);
      return window.webContents.executeJavaScript('document.body.textContent');
    },
    web,
  );
  expect(own).toBe('own=1');

  const left = await inMain(
    player,
    async ({ BrowserWindow, session }, web) => {
      // Opens a new window for each script and destroys it afterwards, so a value that is read
      // later must have been kept by the partition and not by a window.
      const read = async (code: string) => {
        const window = new BrowserWindow({ webPreferences: { partition: 'persist:account' } });
        await window.loadURL(web);
        const value = await window.webContents.executeJavaScript(code);
        window.destroy();
        return value;
      };
      await read('localStorage.setItem("a", "1")');
      const kept = await read('localStorage.getItem("a")');
      await session.fromPartition('persist:account').clearStorageData({ storages: ['cookies', 'localstorage'] });
      return [kept, await read('[localStorage.getItem("a"), document.body.textContent]')];
    },
    web,
  );
  // The '1' shows that the value was there before the clearing. Without it the null after it would
  // prove nothing.
  expect(left).toEqual(['1', [null, 'no cookie']]);
});

test('on a display the window follows the user, who may be refused to close it', async () => {
  // The display is Chromium's own, without a screen behind it.
  const shown = await world.start({ env: { FIXTURE: join(import.meta.dirname, 'fixture'), DISPLAY: ':0' } });
  // Counts to 1. The test reads this number again after the refused close, to see that the page is
  // still the same.
  await shown.page.click('#count');
  // Keys that a browser would take for itself.
  await shown.page.evaluate(`keys = []; addEventListener('keydown', (e) => keys.push(e.key + e.defaultPrevented)); 0`);
  for (const key of ['Control+r', 'Control+w', 'Control+c', 'r']) await shown.page.press(key);
  // Each entry joins the key and whether its default was already prevented. Control+r and
  // Control+w would reload or close the page; copying and a plain r stay as they are.
  expect(await shown.page.evaluate('keys')).toEqual(['rtrue', 'wtrue', 'cfalse', 'rfalse']);
  shown.output.length = 0;
  await inMain(shown, async ({ BrowserWindow }) => {
    const [window] = BrowserWindow.getAllWindows();
    // Refuses the first close alone, so the second one further down goes through.
    window!.once('close', (event) => {
      event.preventDefault();
      window!.hide();
    });
    const { webContents } = window!;
    const { windowId } = await webContents.command('Browser.getWindowForTarget');
    // Moves Chromium's window directly, as a user would with the mouse, and not through
    // BrowserWindow; the program has to notice by itself.
    await webContents.command('Browser.setWindowBounds', {
      windowId,
      bounds: { left: 50, top: 40, width: 900, height: 650 },
    });
  });
  await expect.poll(async () => (await shown.windows())[0]?.bounds).toEqual({ x: 50, y: 40, width: 900, height: 650 });
  const close = () =>
    inMain(shown, ({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]!.webContents.command('Page.close'));
  await close();
  // The refused close is followed by the hiding that the listener does, and by no 'closed'.
  await expect.poll(() => lines(shown)).toEqual(['close', 'hide']);
  expect(await shown.page.evaluate('document.querySelector("#count").textContent')).toBe('1');
  // The page goes away while the command runs and may leave it without an answer, so it is neither
  // awaited nor allowed to fail the test.
  close().catch(() => {});
  await expect.poll(() => lines(shown)).toEqual(['close', 'hide', 'close', 'closed', 'window-all-closed']);
});
