// The minute of a deployment with many sites. Nobody can look after all of them every minute, so a site that owes something
// leaves a mark, the mark says when to come back, and everybody gets a visit once a day.
import { cronFields } from '../admin/fieldsrefresh.ts';
import type { Env } from '../common/env.ts';
import { isoTime } from '../common/time.ts';
import { doUpkeep, nextOwed, payOwed } from '../service/jobs.ts';
import { isTurn, slotOf } from '../service/slot.ts';
import { cronCreations } from './create.ts';
import { cronGone } from './gone.ts';
import { loadReg, type Registry, siteOf } from './registry.ts';
import { siteEnv, todoKey, todoSites } from './sitebucket.ts';
import { skinRefresh } from './skins.ts';

/** Sites whose owed work is done in one run: each may call the service several times, and fifty calls are allowed. */
const SITES_A_RUN = 6;

export async function multiScheduled(event: ScheduledController, env: Env, ctx: ExecutionContext): Promise<void> {
  ctx.waitUntil(run(env, ctx, event.scheduledTime).catch(logged('scheduled')));
}

/** A registry that can't be read ends the run; the next minute tries again. */
async function run(env: Env, ctx: ExecutionContext, time: number): Promise<void> {
  const marks = await todoSites(env);
  // Read afresh and after the marks: a site that it doesn't list is gone, not new.
  const { data } = await loadReg(env, true);
  const due = marks.filter(({ next }) => next <= isoTime(time)).map(({ site }) => site);
  const owing = due.filter((site) => siteOf(data, site)).slice(0, SITES_A_RUN);
  const gone = due.filter((site) => !siteOf(data, site)).map(todoKey);
  const minute = Math.floor(time / 60_000) % 1440;
  const daily = Object.keys(data.sites).filter((site) => isTurn(env, minute, feedSlot(`multi:${site}`), 1440));
  await Promise.all([
    cronFields(env, time).catch(logged('cronFields')),
    cronGone(env, data).catch(logged('cronGone')),
    cronCreations(env, ctx, data).catch(logged('cronCreations')),
    gone.length > 0 && env.BUCKET.delete(gone).catch(logged('todo')),
    ...[...new Set([...owing, ...daily])].map((site) =>
      visit(env, ctx, time, site, data, daily.includes(site)).catch(logged(site)),
    ),
    skinRefresh(env, Object.keys(data.sites)).catch(logged('skinRefresh')),
  ]);
}

/** The minute of the day at which a site is looked after. */
export function feedSlot(seed: string): number {
  return 45 + (slotOf(`${seed}:feed`) % 1395);
}

async function visit(
  env: Env,
  ctx: ExecutionContext,
  time: number,
  site: string,
  { origin }: Registry,
  isDaily: boolean,
): Promise<void> {
  const senv = siteEnv(env, site, origin ? `${origin}/s/${site}` : '');
  await payOwed(senv, ctx, time);
  if (isDaily) await doUpkeep(senv, ctx, time);
  // The mark goes before the look, and comes back only where the site has not left a new one: nothing gets lost between.
  await env.BUCKET.delete(todoKey(site));
  const next = await nextOwed(senv).catch(() => 0);
  if (next === undefined) return;
  const onlyIf = { etagDoesNotMatch: '*' };
  await env.BUCKET.put(todoKey(site), '1', { onlyIf, customMetadata: { next: isoTime(next) } });
}

const logged = (what: string) => (error: unknown) => console.error(what, error);
