// Whether the guestbook is open, and for whom. Every request to it asks.
import { fail } from '../common/answers.ts';
import type { Env } from '../common/env.ts';
import { PAGE_GEN, siteBox } from '../common/memory.ts';
import type { Call } from '../routes.ts';
import { effective, loadTvr } from '../service/link.ts';
import { loadDb } from '../store/db.ts';
import { closedSites } from './pass.ts';

const MEMO_MS = 30_000;

/** Who may write: members of the service only, or everybody. */
export type Mode = 'members' | 'open';

interface Settings {
  on: boolean;
  mode: Mode;
  /** The site as the service knows it. */
  id: string | null;
}

export interface GuestbookState {
  on: boolean;
  mode: Mode;
  /** The service has closed it, whatever the artist chose. */
  remote: boolean;
}

/** A visitor's request to an open guestbook. */
export interface GuestbookCall extends Call {
  mode: Mode;
}

export async function guestbookState(env: Env): Promise<GuestbookState> {
  const { on, mode, id } = await settingsOf(env);
  const remote = id !== null && (await closedSites(env)).has(id);
  return { on: on && !remote, mode, remote };
}

/** Lets a request pass while the guestbook is open. */
export async function whileOpen(call: Call): Promise<GuestbookCall> {
  const { on, mode } = await guestbookState(call.env);
  return on ? { ...call, mode } : fail(404, 'err.gb.off');
}

/** Remembered for a moment, and until somebody changes the site here. */
async function settingsOf(env: Env): Promise<Settings> {
  const box = siteBox(env, 'gbflag', () => ({}) as { memo?: { at: number; gen: number; settings: Settings } });
  const { memo } = box;
  if (memo && memo.gen === PAGE_GEN && Date.now() - memo.at < MEMO_MS) return memo.settings;
  const gen = PAGE_GEN;
  const [{ db }, { data }] = await Promise.all([loadDb(env), loadTvr(env)]);
  const { guestbook, gb_mode } = db.site;
  const settings: Settings = {
    on: guestbook !== false,
    mode: gb_mode === 'members' ? 'members' : 'open',
    id: effective(env, data).site_id,
  };
  box.memo = { at: Date.now(), gen, settings };
  return settings;
}
