// When a site does its daily work. Every site has minutes of its own, so that they don't all ask the service at once.
import { fnv1a } from '../common/crypto.ts';
import type { Env } from '../common/env.ts';
import { siteBox } from '../common/memory.ts';
import { effective, loadTvr } from './link.ts';

const DAY_MINUTES = 1440;
const MEMO_MS = 6 * 60 * 60_000;
const MAX_STEP = 30;

/** The minute of the day that belongs to a text. */
export function slotOf(seed: string): number {
  return fnv1a(seed) % DAY_MINUTES;
}

/** The site's own minute of the day, in UTC. */
export async function mySlot(env: Env): Promise<number> {
  const box = siteBox(env, 'fslot', () => ({ at: 0, slot: 0 }));
  if (Date.now() - box.at >= MEMO_MS) Object.assign(box, { slot: slotOf(await slotSeed(env)), at: Date.now() });
  return box.slot;
}

/** What the site's minutes are made from; it stays the same for the life of the site. */
export async function slotSeed(env: Env): Promise<string> {
  if (env.TVR_SLOT_SEED) return env.TVR_SLOT_SEED;
  const link = (await loadTvr(env)).data;
  return effective(env, link).site_id || link?.origin || 'tvr';
}

/** Whether it is the turn of the work of minute `target`, which comes every `period` minutes. */
export function isTurn(env: Env, minute: number, target: number, period: number): boolean {
  const step = Math.min(Math.max(Number(env.TVR_CRON_STEP) || 1, 1), MAX_STEP);
  return (((minute - target) % period) + period) % period < step;
}
