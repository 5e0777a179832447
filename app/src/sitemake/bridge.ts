// What the page asks and hears about making an artist site and keeping it up to date.
import { type Answer, event, type Failure, request } from '../bridge/kinds.ts';

export type MakeOptions = { token: string; title: string; email: string; password: string; handle?: string };
/** `via`: the member's channel on whose Worker the new one is made. */
export type QuickOptions = { title: string; handle?: string; via?: number };
/** Whether the wished address on the service's domain was set. */
export type HandleAnswer = { ok: true; url: string; handle: string; live: boolean } | { ok: false; code: string };
/**
 * `ok` says only that the check went through, and `free` whether the handle can be had. A taken
 * handle is therefore still an `ok: true` answer.
 */
export type HandleCheck = { ok: true; free: boolean; code?: string } | { ok: false; code: 'login' | 'check' };
export type MakeStep = { step: string; done?: number; total?: number; url?: string };

/**
 * `hasToken` and `anyToken` are mere flags, so this state never carries a token itself. `pkg` and
 * a site's `version` can be null and have to be tested before use.
 */
export type UpdateState = {
  pkg: { v: string; min: string | null; notes: string } | null;
  sites: {
    account_id: string;
    account_name: string;
    worker: string;
    url: string;
    version: string | null;
    reach: boolean;
    hasToken: boolean;
  }[];
  canStore?: boolean;
  anyToken?: boolean;
};
/**
 * Unlike a site in `UpdateState`, a row here may have no account, so `account_id` needs a null
 * check before it is passed to `run`.
 */
export type VersionRow = {
  origin: string;
  titles: string[];
  version: string | null;
  via: string | null;
  reach: boolean;
  account_id: string | null;
  canUpdate: boolean;
};

/**
 * Reduces the arguments to one boolean: no argument gives [false], `true` gives [true], and
 * further arguments are dropped.
 */
const yesNo = (value: unknown) => [!!value];

/**
 * The signatures exist only as types. `state`, `versions` and `run` also pass a function that puts
 * their arguments into a fixed form, where a token left out of `run` becomes an empty string. Both
 * groups have an `onStep`, but only the one under `sitemake` reports counts and an address.
 */
export const SITEMAKE = {
  sitemake: {
    open: request<(which: 'signup' | 'r2' | 'token') => void>(),
    ready: request<() => { bundle: boolean }>(),
    make: request<(options: MakeOptions) => Answer<{ url: string; addr?: HandleAnswer; live: boolean }>>(),
    quick:
      request<
        (
          options: QuickOptions,
        ) => Answer<{ url: string; listed: boolean; via: string; addr?: HandleAnswer; live: boolean }>
      >(),
    checkHandle: request<(handle: string, how?: 'quick' | 'full') => HandleCheck>(),
    retryHandle: request<(handle: string) => HandleAnswer>(),
    onStep: event<MakeStep>(),
  },
  siteUpd: {
    state: request<(force?: boolean) => UpdateState>(yesNo),
    versions: request<(force?: boolean) => { latest: string | null; list: VersionRow[] }>(yesNo),
    run: request<
      (
        account: string,
        token?: string,
      ) => Answer<{ from: string | null; to: string }> | (Failure & { canStore: boolean })
    >((account, token) => [account, token || '']),
    connect: request<(token: string) => Answer<{ n: number; github: number }>>(),
    forget: request<() => { ok: boolean }>(),
    onStep: event<{ step: string }>(),
  },
};
