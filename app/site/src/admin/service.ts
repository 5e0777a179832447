// What the artist asks of the service: to take the catalog, to join it, and whether the owner is known there.

import { json } from '../common/answers.ts';
import { readJson } from '../common/json.ts';
import type { AdminCall, Route } from '../routes.ts';
import { commitNow, registerAndCommit } from '../service/commit.ts';
import { ensureTvr, loadTvr, statusOf } from '../service/link.ts';
import { ownerVerify } from '../service/owner.ts';

export const commitRoutes: Route<AdminCall>[] = [
  [
    'POST',
    '/api/admin/commit',
    async ({ env, ctx, origin }) => json({ ok: true, ...(await commitNow(env, ctx, origin)) }),
  ],
  ['POST', '/api/admin/register', registerNow],
  ['POST', '/api/admin/owner-verify', checkOwner],
];

async function registerNow({ env, ctx, origin }: AdminCall): Promise<Response> {
  await ensureTvr(env, origin);
  // Awaited first, so a failure here ends the request before anything is registered or committed.
  const result = await registerAndCommit(env, ctx, origin, true);
  // Loaded only after the registration has finished, so `tvr` describes the state that it left
  // behind.
  return json({ ok: true, result, tvr: statusOf(env, (await loadTvr(env, true)).data) });
}

async function checkOwner({ request, env }: AdminCall): Promise<Response> {
  // A body that cannot be read counts as one without `send`, so a bare POST just checks. Nothing
  // but a literal `true` asks for sending.
  const body = await readJson(request, 256, true).catch(() => ({ send: false }));
  const check = await ownerVerify(env, body['send'] === true);
  if (check.ok) return json({ ok: true, need: false, email: '' });
  // An owner who is not verified still gets `ok: true`; `need` and `email` tell the difference.
  return json({ ok: true, need: check.need, email: check.email, ...('sent' in check && { sent: check.sent }) });
}
