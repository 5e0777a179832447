// The page of a window: what it loads and may load, what it asks of the main process, and what the main process does
// in it.
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Channel, Protocol } from './chromium.ts';
import { Cancelable } from './event.ts';
import { answer, deliver } from './ipc.ts';
import { watchLoads } from './loads.ts';
import { NativeImage } from './nativeimage.ts';
import { type PageMessage, type PageSetup, pageEnd } from './page.ts';
import { isStartPage, openPage, type Page, webAddress } from './screen.ts';
import { type Session, streamed } from './session.ts';
import { wire } from './wire.ts';

/**
 * `WebContents` itself reads only `preload` from these; its session is handed to it separately.
 */
export type WebPreferences = {
  preload?: string;
  session?: Session;
  partition?: string;
  contextIsolation?: boolean;
  sandbox?: boolean;
  nodeIntegration?: boolean;
  backgroundThrottling?: boolean;
  spellcheck?: boolean;
  offscreen?: boolean;
  devTools?: boolean;
};

/**
 * Listeners cancel it while the event is being emitted; `mayNavigate` looks at `defaultPrevented`
 * right afterwards, so a later cancellation has no effect.
 */
export class Navigation extends Cancelable {
  constructor(
    readonly url: string,
    readonly isMainFrame = true,
    readonly isSameDocument = false,
  ) {
    super();
  }
}

export type OpenDetails = { url: string; frameName: string; features: string; disposition: string };
type OpenHandler = (details: OpenDetails) => { action: 'allow' | 'deny' };
type GoneDetails = { reason: string; exitCode: number };

/**
 * The argument list of each event, by its name. The emitter's type parameter checks `emit` and the
 * listeners against it.
 */
type WebContentsEvents = {
  'dom-ready': [event: Cancelable];
  'did-start-loading': [];
  'did-finish-load': [];
  'did-stop-loading': [];
  'did-fail-load': [event: Cancelable, code: number, description: string, url: string, isMainFrame: boolean];
  'will-navigate': [event: Navigation, url: string];
  'will-redirect': [event: Navigation, url: string];
  'did-navigate': [event: Cancelable, url: string];
  'did-navigate-in-page': [event: Cancelable, url: string, isMainFrame: boolean];
  'render-process-gone': [event: Cancelable, details: GoneDetails];
  'page-title-updated': [event: Cancelable, title: string, explicitSet: boolean];
  'console-message': [event: { message: string; level: string }];
  destroyed: [];
};

const { encode, decode } = wire();
/**
 * Names both the binding through which pages call out and, with `in` added, the object that takes
 * what is said to them. All windows of one run share it.
 */
const CHANNEL = `tvr${Math.random().toString(36).slice(2)}`;
/**
 * An expression for use inside the page, quoted by `JSON.stringify` so that it can be pasted into
 * a script.
 */
const TO_PAGE = `window[${JSON.stringify(`${CHANNEL}in`)}]`;
/** From this length on a text goes to the page as a file. Chromium takes a catalog for a second otherwise. */
const LONG_TEXT = 200_000;
let lastId = 0;

/**
 * Drives one page over its debugging channel. The constructor opens the page and `prepare` turns
 * the channel's events into this emitter's events. Messages from the page arrive in `hear`, and
 * answers and `send` go back through `tell`. A synchronous question is different: the page stops
 * in the debugger and `answerStopped` puts the answer into the stopped frame before it resumes.
 */
export class WebContents extends EventEmitter<WebContentsEvents> {
  readonly id = ++lastId;
  /**
   * Resolves only once `prepare` is through, so whatever awaits it finds the listeners and the
   * page script in place.
   */
  private page: Promise<Page>;
  /**
   * Empty until a document counts as the program's own. The load and title events are held back
   * that long, which hides the start page.
   */
  private url = '';
  private title = '';
  private loading = false;
  private destroyed = false;
  private crashed = false;
  /** The address that the program has asked for last, and whether its request is still to come. */
  private asked = '';
  private own = false;
  private openHandler: OpenHandler | undefined;
  /** The window's answer when the user closes it. */
  mayClose = () => true;
  /** What the page stands still for, and when it goes on. */
  private waits: { text: string } | 'file' | undefined;
  /**
   * Pending from the page's message until `answerStopped` has resumed it; `run` waits for it.
   * `goOn` resolves it.
   */
  private still: Promise<void> | undefined;
  private goOn = () => {};
  /**
   * The end of the queue of messages to the page, undefined when nothing is queued.
   */
  private telling: Promise<void> | undefined;

  constructor(
    readonly session: Session,
    private preferences: WebPreferences,
    size: { width: number; height: number },
    /** Opens a window for an address that a page wants to show in a new one. */
    private open: (url: string) => void,
  ) {
    super();
    this.page = openPage(session, size.width, size.height).then(async (page) => {
      // What is asked of a page that is still coming up is lost when the next document takes its place.
      await this.prepare(page);
      return page;
    });
    // Logs a failed start and keeps it from counting as an unhandled rejection. Those who await
    // `page` still get the error.
    this.page.catch((error) => {
      if (!this.destroyed) console.error(error);
    });
  }

  /** For the window, and for whoever works the page from outside. */
  opened = () => this.page;

  /**
   * Commands given before the page is ready wait for it.
   */
  async command<T extends keyof Protocol.CommandParameters>(method: T, params?: Protocol.CommandParameters[T]) {
    const { channel } = await this.page;
    return channel.send(method, params);
  }

  /**
   * Must use `channel` directly. `command` awaits `page`, which itself waits for this method, so
   * neither would ever finish. The listeners are attached before the domains are enabled, so that
   * no early event is missed.
   */
  private async prepare({ channel, target, headless }: Page) {
    channel.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === CHANNEL) this.hear(JSON.parse(payload));
    });
    channel.on('Debugger.paused', ({ callFrames }) => this.answerStopped(channel, callFrames[0]?.callFrameId ?? ''));
    channel.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => {
      this.wantsWindow({ url, frameName: windowName, features: windowFeatures.join(','), disposition: 'new-window' });
    });
    // A middle click, or a file that was dropped where nobody takes it.
    channel.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (disposition === 'newTab')
        this.wantsWindow({ url, frameName: '', features: '', disposition: 'foreground-tab' });
    });
    channel.on('Page.frameStartedLoading', ({ frameId }) => {
      // The target's id is also the id of its main frame, so the loading of inner frames does not
      // touch the window's state.
      if (frameId !== target || this.loading) return;
      this.loading = true;
      this.emit('did-start-loading');
    });
    channel.on('Page.frameNavigated', ({ frame }) => {
      // Every window begins with a page of ours, which the program knows nothing of.
      const isBlank = frame.url === 'about:blank' || isStartPage(frame.url);
      // Inner frames don't count, and a blank page does only if the program asked for exactly that
      // address.
      if (frame.parentId || (isBlank && this.asked !== frame.url)) return;
      // Chromium gives the fragment separately, with its `#`. The title is emptied so that an
      // equal title on the next page is reported again.
      this.url = frame.url + (frame.urlFragment ?? '');
      this.title = '';
      // Chromium shows an error page here. The address is kept, but no navigation is reported.
      if (frame.unreachableUrl) return;
      this.emit('did-navigate', new Cancelable(), this.url);
      this.session.cookies.refresh().catch(() => {});
    });
    channel.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      // Inner frames are reported too, with false as the last argument, but only the main one
      // changes the address.
      if (frameId === target) this.url = url;
      this.emit('did-navigate-in-page', new Cancelable(), url, frameId === target);
    });
    channel.on('Page.domContentEventFired', () => {
      if (this.url) this.emit('dom-ready', new Cancelable());
    });
    channel.on('Page.loadEventFired', () => {
      if (this.url) this.emit('did-finish-load');
    });
    // Also after a navigation that was stopped.
    channel.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== target || !this.url) return;
      this.loading = false;
      this.emit('did-stop-loading');
    });
    channel.on('Page.javascriptDialogOpening', ({ type }) => {
      // The page stands still until the dialog is answered. Leaving is allowed during a load,
      // otherwise the window decides. Alerts and confirmations are accepted, prompts dismissed.
      const accept = type === 'beforeunload' ? this.loading || this.mayClose() : type !== 'prompt';
      channel.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    });
    channel.on('Inspector.targetCrashed', () => {
      this.crashed = true;
      this.emit('render-process-gone', new Cancelable(), { reason: 'crashed', exitCode: 1 });
    });
    channel.on('Runtime.consoleAPICalled', ({ type, args }) => {
      // Plain values appear as they are and objects by their description; the type is the last
      // resort, as for undefined. `console.log('a', 1)` gives `a 1`.
      const message = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ');
      this.emit('console-message', { message, level: type });
    });
    channel.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text } }) => {
      this.emit('console-message', { message: exception?.description ?? text, level: 'error' });
    });

    // Sent together and awaited together. The binding and the script have to be there before the
    // first real document, which is why `page` resolves after them. The debugger is needed only
    // with a preload script, since `hear` drops synchronous questions without one.
    const orders = [
      channel.send('Page.enable'),
      channel.send('Runtime.enable'),
      channel.send('Runtime.addBinding', { name: CHANNEL }),
      channel.send('Page.addScriptToEvaluateOnNewDocument', { source: this.script(headless) }),
      ...(this.preferences.preload ? [channel.send('Debugger.enable')] : []),
      watchLoads(channel, this.session, {
        id: target,
        mayNavigate: (url, redirected) => this.mayNavigate(url, redirected),
      }),
    ];
    await Promise.all(orders);
  }

  /**
   * The program's own load passes once without an event, and that uses up `own`. The page's later
   * navigations emit `will-navigate`. Redirects emit `will-redirect` even within the program's own
   * load, and a listener can cancel either.
   */
  private mayNavigate(url: string, redirected: boolean): boolean {
    if (!redirected && this.own) {
      this.own = false;
      return true;
    }
    const event = new Navigation(url);
    this.emit(redirected ? 'will-redirect' : 'will-navigate', event, url);
    return !event.defaultPrevented;
  }

  /**
   * Without a handler each wish for a window is granted.
   */
  private wantsWindow(details: OpenDetails) {
    if (!this.openHandler || this.openHandler(details).action === 'allow') this.open(details.url);
  }

  /** What every new document of the window runs first. */
  private script(headless: boolean): string {
    const { preload } = this.preferences;
    // Only the default session, whose partition is empty, tells its pages the web addresses of the
    // streamed schemes.
    const media = Object.fromEntries(
      this.session.partition ? [] : [...streamed].map((scheme) => [scheme, webAddress(scheme)]),
    );
    const setup: PageSetup = {
      channel: CHANNEL,
      media,
      platform: process.platform,
      asksToClose: !headless,
    };
    // The preload script becomes the body of a function. The line break before the brace matters:
    // a comment on the script's last line would swallow the brace otherwise. An unreadable file
    // makes `prepare` fail, and with it the page.
    const wrapped = preload
      ? `function (require, module, exports, process, global) {${readFileSync(preload, 'utf8')}\n}`
      : 'undefined';
    // `pageEnd` and `wire` travel as source text, so they may not use anything from outside their
    // own bodies. What they need has to come in as an argument.
    return `(${pageEnd})((${wire})(), ${JSON.stringify(setup)}, ${wrapped})`;
  }

  /**
   * Takes what the page says through the binding. Wishes for a window and titles count from any
   * page, the rest only with a preload script.
   */
  private hear(message: PageMessage) {
    if (message.type === 'open') {
      const { url, frameName, features } = message;
      this.wantsWindow({ url, frameName, features, disposition: 'new-window' });
      return;
    }
    if (message.type === 'title') {
      if (!this.url || message.title === this.title) return;
      this.title = message.title;
      this.emit('page-title-updated', new Cancelable(), this.title, true);
      return;
    }
    // A page without a preload script has no business with the main process.
    if (!this.preferences.preload) return;
    if (message.type === 'file' || message.type === 'sync') {
      // Set up at once, before the page's stop is handled, so that a `run` in between already
      // waits. The promise calls its function immediately, so `goOn` is ready on the next line.
      this.still = new Promise((resolve) => {
        this.goOn = resolve;
      });
    }
    if (message.type === 'file') {
      // The path can be asked for only once the page has stopped, so `answerStopped` does that.
      this.waits = 'file';
      return;
    }
    const { type, id, channel } = message;
    const args = decode(message.args) as unknown[];
    // `send` expects no answer. For `sync` the result is worked out now and kept in `waits` until
    // the page's stop is reported.
    if (type === 'send') deliver(this, channel, args);
    else if (type === 'sync') this.waits = { text: encode(deliver(this, channel, args)) };
    else {
      // The id lets the page match the answer to its question. Of an error only the message
      // crosses over.
      answer(this, channel, args)
        .then((value) => this.tell(id, '', value))
        .catch((error) => this.tell(id, '', undefined, error.message));
    }
  }

  /**
   * Runs at each stop. The question is taken out first, so a stop without one, such as a
   * `debugger` statement in the page, is simply resumed.
   */
  private async answerStopped(channel: Channel, callFrameId: string) {
    const waits = this.waits;
    this.waits = undefined;
    try {
      if (waits) {
        const text = waits === 'file' ? await this.pathOfFile(channel, callFrameId) : waits.text;
        // The final `0` makes the result a plain number, so Chromium need not hand back an object.
        const expression = `${TO_PAGE}.stopped.answer = ${JSON.stringify(text)}; 0`;
        await channel.send('Debugger.evaluateOnCallFrame', { callFrameId, expression });
      }
    } catch {
      // The page went away meanwhile.
    }
    // Has to happen even if the answer failed, or the page would stay frozen and each waiting
    // `run` with it.
    await channel.send('Debugger.resume').catch(() => {});
    this.still = undefined;
    this.goOn();
  }

  /** Only a file that the user chose or dropped has a path. */
  private async pathOfFile(channel: Channel, callFrameId: string): Promise<string> {
    // The file is fetched as a remote object, whose id `DOM.getFileInfo` needs. Any failure gives
    // an empty path, so the page still gets an answer.
    const expression = `${TO_PAGE}.stopped.file`;
    try {
      const { result } = await channel.send('Debugger.evaluateOnCallFrame', { callFrameId, expression });
      return (await channel.send('DOM.getFileInfo', { objectId: result.objectId! })).path;
    } catch {
      return '';
    }
  }

  /** Says something to the page, in the order of the calls. */
  private tell(id: number, channel: string, value: unknown, error?: string) {
    const parts: Uint8Array[] = [];
    // Encoded right away and not when its turn comes, so later changes to the value don't reach
    // the page. Binary contents are collected in `parts`.
    const text = encode(value, parts);
    const isLong = text.length > LONG_TEXT || parts.length > 0;
    const say = async () => {
      if (isLong) return this.tellByFiles(id, channel, [text, ...parts]);
      // The array turns into an argument list through its commas. A missing error leaves an empty
      // last place, as in `0,"news","…",`, and a call allows that trailing comma.
      const message = [id, channel, text, error].map((part) => JSON.stringify(part));
      await this.command('Runtime.evaluate', { expression: `${TO_PAGE}?.receive(${message}); 0` });
    };
    // A short message goes straight out if nothing is queued. Behind a long one it has to queue,
    // or it would overtake it.
    if (!isLong && !this.telling) {
      say().catch(() => {});
      return;
    }
    // A failed message is swallowed so that the next ones still go. Only the last in the queue
    // clears `telling`; an earlier one finds a newer promise there and leaves it.
    const told = (this.telling ?? Promise.resolve())
      .then(say)
      .catch(() => {})
      .then(() => {
        if (this.telling === told) this.telling = undefined;
      });
    this.telling = told;
  }

  /**
   * The text goes into file `0` and the binary parts into `1` and up, so their order is kept. The
   * files are put into the page's `inbox` input. Awaiting `receiveFiles` matters, because the
   * folder is deleted directly afterwards.
   */
  private async tellByFiles(id: number, channel: string, contents: (string | Uint8Array)[]) {
    const folder = await mkdtemp(join(tmpdir(), 'page-'));
    try {
      const files = contents.map((_, i) => join(folder, String(i)));
      await Promise.all(files.map((file, i) => writeFile(file, contents[i]!)));
      const { result } = await this.command('Runtime.evaluate', { expression: `${TO_PAGE}.inbox` });
      await this.command('DOM.setFileInputFiles', { objectId: result.objectId!, files });
      const expression = `${TO_PAGE}.receiveFiles(${id}, ${JSON.stringify(channel)})`;
      await this.command('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }

  send(channel: string, ...args: unknown[]) {
    // Messages carry the id 0 and a channel, answers their question's id and an empty channel.
    this.tell(0, channel, args);
  }

  async loadURL(url: string, options: { userAgent?: string } = {}): Promise<void> {
    const { channel } = await this.page;
    if (options.userAgent) this.setUserAgent(options.userAgent);
    this.asked = url;
    this.loading = true;
    // Lets `mayNavigate` pass this one load. An address such as `about:blank` sends no request
    // that would use the flag up, and it would then let a navigation of the page through
    // unannounced.
    this.own = /^(https?|file):/.test(url);
    // Listens before navigating, so that a quick load is not missed. The empty `catch` is for a
    // window destroyed when nobody awaits this promise, as after a failed navigation.
    const loaded = new Promise<void>((resolve, reject) => {
      this.once('did-finish-load', resolve);
      this.once('destroyed', () => reject(new Error(`ERR_FAILED (-2) loading '${url}'`)));
    });
    loaded.catch(() => {});
    const { errorText } = await channel.send('Page.navigate', { url });
    if (!errorText) return loaded;
    this.loading = false;
    // `net::ERR_ABORTED` becomes `ERR_ABORTED` with code -3; other failures get -2 whatever their
    // name. The event comes before the rejection.
    const description = errorText.replace(/^net::/, '');
    const code = description === 'ERR_ABORTED' ? -3 : -2;
    this.emit('did-fail-load', new Cancelable(), code, description, url, true);
    throw new Error(`${description} (${code}) loading '${url}'`);
  }

  reload() {
    // A reload by the program should not raise `will-navigate`.
    this.own = true;
    this.command('Page.reload').catch(() => {});
  }
  getURL = () => this.url;
  getTitle = () => this.title;
  isLoading = () => this.loading;
  isDestroyed = () => this.destroyed;
  isCrashed = () => this.crashed;

  setWindowOpenHandler(handler: OpenHandler) {
    this.openHandler = handler;
  }

  setUserAgent(userAgent: string) {
    this.command('Network.setUserAgentOverride', { userAgent }).catch(() => {});
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    // Waits for a load under way, unlike `run`, which waits only while the page is stopped in the
    // debugger.
    if (this.loading) await new Promise<void>((resolve) => this.once('did-stop-loading', resolve));
    return this.run(code, userGesture);
  }

  /** Runs a script now, whatever the page is still waiting for. */
  async run(code: string, userGesture = false): Promise<unknown> {
    await this.still;
    const { result, exceptionDetails } = await this.command('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      userGesture,
    });
    if (exceptionDetails) {
      // A thrown error has a description; a thrown plain value is turned into text.
      throw new Error(result.description ?? String(result.value ?? exceptionDetails.text));
    }
    // NaN, the infinities and -0 have no JSON form and arrive as text, which `Number` reads back.
    if (result.unserializableValue) return Number(result.unserializableValue);
    if (!result.objectId) return result.value;
    // Objects arrive only as a reference. `wire` is therefore sent along as source, encodes the
    // object inside the page, and the text is decoded here.
    const text = await this.command('Runtime.callFunctionOn', {
      objectId: result.objectId,
      functionDeclaration: `function () { return (${wire})().encode(this) }`,
      returnByValue: true,
    });
    if (text.exceptionDetails) throw new Error('An object could not be cloned.');
    return decode(text.result.value as string);
  }

  async capturePage(): Promise<NativeImage> {
    const { data } = await this.command('Page.captureScreenshot', { format: 'png' });
    return new NativeImage(Buffer.from(data, 'base64'));
  }

  destroy() {
    if (this.destroyed) return;
    // Set before the event, so listeners already see `isDestroyed` as true. The event also rejects
    // a `loadURL` that still waits, and a second call does nothing.
    this.destroyed = true;
    this.emit('destroyed');
  }
}
