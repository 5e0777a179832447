// The page's end of the bridge: runs in every document of a window before the page's own scripts, gives the preload
// script what Electron would give it, and lets media elements load addresses of the program's own schemes. It travels
// as source text, so the functions here may use nothing from outside themselves.
import type { Wire } from './wire.ts';

export type PageSetup = {
  /** The name of the channel to the main process; the page's scripts never see it. */
  channel: string;
  /** Own schemes, each with the web address that stands for "{scheme}://". */
  media: Record<string, string>;
  platform: string;
  /** The user may close the window, and the program has a say in it. */
  asksToClose: boolean;
};

/** The preload script, wrapped as Electron's sandbox does it. */
export type Preload = (...given: unknown[]) => void;

/** What the page says to the main process. */
export type PageMessage =
  | { type: 'invoke' | 'send' | 'sync'; id: number; channel: string; args: string }
  | { type: 'file' }
  | { type: 'title'; title: string }
  | { type: 'open'; url: string; frameName: string; features: string };

export function pageEnd(wire: Wire, setup: PageSetup, preload?: Preload) {
  type Listener = (event: object, ...args: unknown[]) => void;
  const global = window as unknown as Record<string, unknown>;
  const post = global[setup.channel] as (text: string) => void;
  Reflect.deleteProperty(global, setup.channel);
  if (window !== window.top) return;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Listener[]>();
  let lastId = 0;

  const tell = (type: 'invoke' | 'send' | 'sync', channel: string, args: unknown[]) => {
    const id = ++lastId;
    post(JSON.stringify({ type, id, channel, args: wire.encode(args) } satisfies PageMessage));
    return id;
  };

  // The main process calls `receive`: an answer to a request, or an event. Nothing is taken while the page stands still:
  // no listener may run in the middle of another one's call.
  type Message = [id: number, channel: string, text: string, error?: string, parts?: ArrayBuffer[]];
  const later: Message[] = [];
  let still = false;
  const inbox = Object.assign(document.createElement('input'), { type: 'file', multiple: true });
  const fromMain = {
    stopped: { answer: '', file: undefined as File | undefined },
    inbox,
    receive(...message: Message) {
      later.push(message);
      takeNext();
    },
    /** A long text and large parts come as files, which Chromium hands over much faster. */
    async receiveFiles(id: number, channel: string) {
      const [text, ...parts] = inbox.files!;
      const loaded = parts.map((part) => part.arrayBuffer());
      fromMain.receive(id, channel, await text!.text(), '', await Promise.all(loaded));
    },
  };
  Object.defineProperty(window, `${setup.channel}in`, { value: fromMain });

  function takeNext() {
    for (let message = still ? undefined : later.shift(); message; message = still ? undefined : later.shift()) {
      const [id, channel, text, error, parts] = message;
      if (id) {
        const request = waiting.get(id);
        waiting.delete(id);
        if (error) request?.reject(new Error(error));
        else request?.resolve(wire.decode(text, parts));
        continue;
      }
      const args = wire.decode(text, parts) as unknown[];
      for (const listener of [...(listeners.get(channel) ?? [])]) {
        try {
          listener({ sender: ipcRenderer, ports: [] }, ...args);
        } catch (error) {
          reportError(error);
        }
      }
    }
  }

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        waiting.set(tell('invoke', channel, args), { resolve, reject });
      }),
    send(channel: string, ...args: unknown[]) {
      tell('send', channel, args);
    },
    sendSync(channel: string, ...args: unknown[]) {
      tell('sync', channel, args);
      return wire.decode(standStill());
    },
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    once(channel: string, listener: Listener) {
      const once: Listener = (event, ...args) => {
        ipcRenderer.removeListener(channel, once);
        listener(event, ...args);
      };
      return ipcRenderer.on(channel, once);
    },
    removeListener(channel: string, listener: Listener) {
      const all = listeners.get(channel) ?? [];
      const at = all.lastIndexOf(listener);
      if (at >= 0) listeners.set(channel, all.toSpliced(at, 1));
      return ipcRenderer;
    },
    removeAllListeners(channel: string) {
      listeners.delete(channel);
      return ipcRenderer;
    },
  };

  const webUtils = {
    getPathForFile(file: File) {
      if (!(file instanceof File)) throw new TypeError('getPathForFile: the argument must be a File');
      fromMain.stopped.file = file;
      post(JSON.stringify({ type: 'file' } satisfies PageMessage));
      return standStill();
    },
  };

  /** The main process sees the page stop, leaves its answer and lets the page go on. */
  function standStill(): string {
    still = true;
    // biome-ignore lint/suspicious/noDebugger: this is what stops the page
    debugger;
    still = false;
    queueMicrotask(takeNext);
    const { answer } = fromMain.stopped;
    fromMain.stopped = { answer: '', file: undefined };
    return answer;
  }

  const contextBridge = {
    exposeInMainWorld(name: string, api: unknown) {
      if (name in global) throw new Error(`Cannot bind an API on top of an existing property on the window object`);
      Object.defineProperty(window, name, { value: frozen(api), enumerable: true });
    },
  };

  /** The page gets copies that it can't change, and functions that show nothing of the preload script's own. */
  function frozen(value: unknown): unknown {
    if (typeof value === 'function') return Object.freeze((...args: unknown[]) => value(...args));
    if (Array.isArray(value)) return Object.freeze(value.map(frozen));
    if (value === null || typeof value !== 'object') return value;
    return Object.freeze(Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, frozen(inner)])));
  }

  // The program decides about new windows, and the page never gets hold of one.
  window.open = (url = 'about:blank', frameName = '_blank', features = '') => {
    post(
      JSON.stringify({
        type: 'open',
        url: new URL(url, location.href).href,
        frameName,
        features,
      } satisfies PageMessage),
    );
    return null;
  };
  if (setup.asksToClose) {
    window.addEventListener('beforeunload', (event) => event.preventDefault());
    window.addEventListener('keydown', refuseBrowserKeys);
  }
  document.addEventListener('DOMContentLoaded', watchTitle);
  if (preload) window.addEventListener('load', () => requestIdleCallback(playSilence));
  loadOwnSchemes();
  runPreload();
  return;

  /** Chromium has keys that load the page anew, close it or open others. Those of text fields stay. */
  function refuseBrowserKeys(event: KeyboardEvent) {
    if (event.key === 'F5' || (event.ctrlKey && /^[dfghjnoprstuw]$/i.test(event.key))) event.preventDefault();
  }

  function watchTitle() {
    const tell = () => post(JSON.stringify({ type: 'title', title: document.title } satisfies PageMessage));
    new MutationObserver(tell).observe(document.head ?? document, {
      childList: true,
      characterData: true,
      subtree: true,
    });
    tell();
  }

  /** Chromium loads no media for a hidden page that has never played any, so that the first song couldn't be started from
   * the tray. Electron does. */
  function playSilence() {
    const wav = atob('UklGRiwAAABXQVZFZm10IBAAAAABAAEAQB8AAIA+AAACABAAZGF0YQgAAAAAAAAAAAAAAA==');
    const bytes = Uint8Array.from(wav, (c) => c.charCodeAt(0));
    const address = URL.createObjectURL(new Blob([bytes], { type: 'audio/wav' }));
    const audio = new Audio(address);
    audio.muted = true;
    const done = () => URL.revokeObjectURL(address);
    audio.play().then(done, done);
  }

  /** A browser refuses anonymous cross-origin media of a scheme it doesn't know, so these elements ask a web address
   * that leads back to the scheme's handler. The page still reads the address it has set. */
  function loadOwnSchemes() {
    const schemes = Object.entries(setup.media);
    const out = (address: string) => {
      const own = schemes.find(([scheme]) => address.toLowerCase().startsWith(`${scheme}://`));
      return own ? own[1] + address.slice(own[0].length + 3) : address;
    };
    const back = (address: string) => {
      const own = schemes.find(([, web]) => address.startsWith(web));
      return own ? `${own[0]}://${address.slice(own[1].length)}` : address;
    };
    if (schemes.length === 0) return;
    for (const prototype of [HTMLMediaElement.prototype, HTMLSourceElement.prototype]) {
      const src = Object.getOwnPropertyDescriptor(prototype, 'src')!;
      Object.defineProperty(prototype, 'src', {
        ...src,
        get(this: Element) {
          return back(src.get!.call(this));
        },
        set(this: Element, address: unknown) {
          src.set!.call(this, out(String(address)));
        },
      });
      const { getAttribute, setAttribute } = Element.prototype;
      prototype.setAttribute = function (this: Element, name: string, value: string) {
        setAttribute.call(this, name, name.toLowerCase() === 'src' ? out(String(value)) : value);
      };
      prototype.getAttribute = function (this: Element, name: string) {
        const value = getAttribute.call(this, name);
        return value && name.toLowerCase() === 'src' ? back(value) : value;
      };
    }
    const current = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'currentSrc')!;
    Object.defineProperty(HTMLMediaElement.prototype, 'currentSrc', {
      ...current,
      get(this: Element) {
        return back(current.get!.call(this));
      },
    });
  }

  function runPreload() {
    const modules: Record<string, unknown> = { electron: { contextBridge, ipcRenderer, webUtils } };
    const require = (name: string) => {
      if (name in modules) return modules[name];
      throw new Error(`module not found: ${name}`);
    };
    const process = { platform: setup.platform, env: {}, contextIsolated: true, sandboxed: true, type: 'renderer' };
    const module = { exports: {} };
    preload?.(require, module, module.exports, process, window);
  }
}
