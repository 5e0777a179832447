// Everything that the player page can ask of the main process, and everything that the main process tells the page.
// The preload script builds the page's `tvr` object from this table, `serve.ts` answers it, and the type checker holds
// all three to it: a missing or misspelt request doesn't compile.
import type * as R from './records.ts';

type Anything = (...args: never[]) => unknown;

/** A request that the main process answers later. `tidy` puts the page's arguments into shape on their way. */
type Request<F extends Anything> = { kind: 'request'; is?: F; tidy?: (...args: unknown[]) => unknown[] };
/** A question that holds the page until it is answered. */
type Sync<F extends Anything> = { kind: 'sync'; is?: F };
/** Something that happened. Each call of the member adds a listener for good. */
type Happening<P> = { kind: 'event'; is?: (payload: P) => void };

const request = <F extends Anything>(tidy?: (...args: unknown[]) => unknown[]): Request<F> => ({
  kind: 'request',
  ...(tidy && { tidy }),
});
const sync = <F extends Anything>(): Sync<F> => ({ kind: 'sync' });
const event = <P = void>(): Happening<P> => ({ kind: 'event' });

const yesNo = (value: unknown) => [!!value];

export const TABLE = {
  // The catalog and its charts
  snapshot: request<() => { data: R.CatalogFile; fresh: boolean } | { data: null; error: string }>(),
  refresh: request<() => R.Answer<{ changed: boolean; data: R.CatalogFile }>>(),
  onSnapshot: event<R.CatalogFile>(),
  chartsIndex: request<() => { ok: true; list: R.ChartLine[] } | { ok: false }>(),
  chartsGet:
    request<
      (period: string, kind: string, scope: string) => R.Answer<{ date: string; rows: R.ChartRow[]; stale?: boolean }>
    >(),

  // Plays and likes
  outboxStart: request<(deviceId: string) => R.OutboxState>(),
  queuePlay: request<(play: R.PlayReport) => void>(),
  queueLike: request<(trackId: number, liked: boolean) => void>(),
  sendNow: request<() => R.SendResult>(),
  onOutbox: event<R.OutboxState>(),

  // Texts of a song
  lyrics: request<(url: string) => string | null>(),
  prompt: request<(trackId: number) => R.PromptAnswer>(),

  // The program
  open: request<(url: string) => void>(),
  settingsSync: sync<() => R.SettingsView>(),
  setSettings: request<(patch: R.SettingsPatch) => R.SavedSettings>(),
  pickDir: request<(start?: string) => string | null>(),
  openDir: request<(dir: string) => boolean>(),
  relaunch: request<() => void>(),
  info: request<() => R.ProgramInfo>(),
  toTray: request<() => boolean>(),
  onWinHidden: event(),
  onTray: event<'toggle' | 'next'>(),
  update: {
    info: request<() => R.UpdateInfo>(),
    start: request<(options: { shortcuts?: boolean; lang?: string }) => R.UpdateStart>(),
    cancel: request<() => true>(),
    onProgress: event<R.UpdateProgress>(),
  },

  // The member
  account: {
    me: request<() => R.MemberAnswer>(),
    login: request<(lang: string) => R.MemberAnswer>(),
    logout: request<() => R.MemberAnswer>(),
    openWeb: request<(url: string, lang?: string) => boolean>(),
    pl: request<
      (
        op: R.PlaylistOp,
        args?: R.PlaylistArgs,
      ) => R.Answer<{ playlists?: R.ServicePlaylist[]; playlist?: { id: number } }>
    >(),
    adminPass: request<(siteId: number, keep?: boolean) => R.Answer>(),
    onChange: event<R.Member | null>(),
    onBrowser: event<true>(),
  },
  gb: {
    me: request<() => R.GuestbookMe>(),
    list: request<(url: string, page: number, force?: boolean) => R.Answer<R.GuestbookPage>>(),
    post: request<
      (url: string, text: string, secret: boolean, as?: string) => R.Answer<{ post: R.GuestbookPost | null }>
    >(),
    artist: request<(siteId: string) => R.Answer<R.ArtistPass>>(),
    verifyEmail: request<() => R.Answer<{ sent: boolean; verified: boolean }>>(),
    edit: request<(url: string, id: string, text: string) => R.Answer<{ post: R.GuestbookPost | null }>>(),
    remove: request<(url: string, id: string) => R.Answer<{ deleted: string; gone?: boolean }>>(),
  },

  // The local library and what is uploaded from it
  titleCodes: request<() => R.TitleCodes>(),
  mymusic: {
    list: request<() => R.LocalLibrary>(),
    savePlaylist:
      request<
        (playlist: {
          id?: string;
          name: string;
          ids: string[];
          desc?: string;
          publish?: R.LocalPlaylist['publish'];
        }) => R.LocalPlaylist[] | null
      >(),
    reorder: request<(id: string, ids: string[]) => R.PlaylistChange>(),
    meta: request<(id: string, changes: { name?: string; desc?: string }) => R.PlaylistChange>(),
    verify:
      request<(force?: boolean) => { ok: true; gone: string[]; skipped?: boolean; playlists?: R.LocalPlaylist[] }>(),
    deletePlaylist: request<(id: string) => R.LocalPlaylist[]>(),
    addFolder: request<() => R.Settings>(),
    onChange: event(),
  },
  engine: request<() => { kvk: boolean; lame: boolean }>(),
  upPrompts: request<(ids: string[]) => Record<string, string>>(),
  upVerify: request<(channel: number, op: 'check' | 'recheck' | 'send') => R.OwnerCheck>(),
  upPromptWords: request<() => unknown>(),
  up: {
    image: request<(path: string) => R.PictureAnswer>((path) => [String(path ?? '')]),
    pick: request<() => R.PictureAnswer>(),
  },
  publish: request<(playlistId: string, options: Record<string, unknown>) => R.PublishAnswer>(),
  onPublish: event<R.PublishProgress>(),

  // The member's artist sites
  sitemake: {
    open: request<(which: 'signup' | 'r2' | 'token') => void>(),
    ready: request<() => { bundle: boolean }>(),
    make: request<
      (options: {
        token: string;
        title: string;
        email: string;
        password: string;
        handle?: string;
      }) => R.Answer<{ url: string; addr?: R.HandleAnswer; live: boolean }>
    >(),
    quick:
      request<
        (options: {
          title: string;
          handle?: string;
          via?: number;
        }) => R.Answer<{ url: string; listed: boolean; via: string; addr?: R.HandleAnswer; live: boolean }>
      >(),
    checkHandle: request<(handle: string, how?: 'quick') => R.HandleCheck>(),
    retryHandle: request<(handle: string) => R.HandleAnswer>(),
    onStep: event<R.SiteStep>(),
  },
  siteUpd: {
    state: request<(force?: boolean) => R.SiteUpdateState>(yesNo),
    versions: request<(force?: boolean) => R.SiteVersions>(yesNo),
    run: request<
      (
        account: string,
        token?: string,
      ) => { ok: true; from: string | null; to: string } | (R.Failure & { canStore?: boolean })
    >((account, token) => [account, token || '']),
    connect: request<(token: string) => R.Answer<{ n: number; github: number }>>(),
    forget: request<() => { ok: boolean }>(),
    onStep: event<{ step: string }>(),
  },
  channelPage:
    request<
      (url: string, force?: boolean) => R.Answer<{ base: string; data: R.SiteRecord; profile: string; banner: string }>
    >(),
  chAdmin:
    request<
      (
        channel: number,
        method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
        path: string,
        body?: unknown,
      ) => R.Answer<{ _base: string; [field: string]: unknown }> & { last?: unknown }
    >(),
  chAdminOpen: request<(channel: number, tab: string, options?: { lang?: string; title?: string }) => R.Answer>(),
  onChAdminClosed: event<{ id: number }>(),
  chProfile: request<(channel: number, name: string) => R.Answer>(),
  studio: {
    pickAudio: request<() => R.Answer<{ files: string[] }>>(),
    upload: request<(channel: number, items: R.StudioUpload[]) => R.Answer<{ n: number }>>(),
    busy: request<() => boolean>(),
    onUp: event<R.StudioProgress>(),
    image:
      request<
        (
          channel: number,
          kind: 'track' | 'cover' | 'profile',
          id: string,
          name: string,
        ) => R.Answer<{ track?: R.SiteRecord; album?: R.SiteRecord; site?: R.SiteRecord }>
      >(),
    lyrics:
      request<
        (
          channel: number,
          id: string,
          op: 'get' | 'set' | 'del' | 'save',
          arg?: R.StudioLyrics,
        ) => R.Answer<{ text?: string; track?: R.SiteRecord }>
      >(),
    pickFile: request<(kind: string) => R.Answer<{ file?: string; name?: string }>>(),
    promoImg: request<(channel: number, promoId: string, name: string) => R.Answer<{ file: string }>>(),
    gallery: request<(url: string) => R.Answer<{ d: unknown; base: string }>>(),
    move: request<(from: number, to: number, ids: string[], same?: unknown) => R.StudioMove>(),
  },

  // Mini-games
  gamesList: request<(force?: boolean) => R.Answer<{ base: string; games: R.Game[]; stale?: boolean }>>(yesNo),
  gamesScore: request<(result: R.GameResult) => { queued: boolean }>(),
  gamesRank:
    request<() => { ok: true; index: R.RankIndex; mine: Record<string, number>; stale?: boolean } | { ok: false }>(),
  gamesBoard: request<(quarter: string, board: string) => { ok: true; rows: R.RankRow[] } | { ok: false }>(),
  gamesPast: request<(quarter: string) => { ok: true; boards: Record<string, number> } | { ok: false }>(),
  gamesConsent: request<(on: boolean) => R.Answer<{ game_rank: boolean }>>(yesNo),
};

/** The page's `tvr` object. */
export type Bridge = Members<typeof TABLE> & {
  /** The operating system: `win32`, `darwin`, `linux`. */
  platform: string;
  /** The path of a file that was dropped or picked, or nothing. */
  up: { pathOf(file: File): string };
};

type Members<T> = {
  [K in keyof T]: T[K] extends Request<infer F>
    ? (...args: Parameters<F>) => Promise<ReturnType<F>>
    : T[K] extends Sync<infer F>
      ? F
      : T[K] extends Happening<infer P>
        ? (listener: (payload: P) => void) => void
        : Members<T[K]>;
};

/** The members of one kind with their full names (`account.me`) and the function that each stands for. */
type Named<T, Kind, Prefix extends string = ''> = {
  [K in keyof T & string]: T[K] extends { kind: string; is?: infer F }
    ? T[K] extends { kind: Kind }
      ? { name: `${Prefix}${K}`; is: NonNullable<F> }
      : never
    : Named<T[K], Kind, `${Prefix}${K}.`>;
}[keyof T & string];
type ByName<N extends { name: string; is: unknown }> = { [M in N as M['name']]: M['is'] };

export type Requests = ByName<Named<typeof TABLE, 'request'>>;
export type Events = ByName<Named<typeof TABLE, 'event'>>;
