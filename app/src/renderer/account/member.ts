// Who is signed in. The main process does the work; the page knows the member's public record and tells its features
// when somebody comes or goes.
import type { ArtistChannel, Member } from '../../account/bridge.ts';
import { current, render } from '../frame/nav.ts';
import { atStart, onSnapshot, paint, registered } from '../frame/registry.ts';
import { S, tvr } from '../frame/state.ts';

/** False where the program can't sign anybody in. Nothing on the page offers it then. */
export let canSignIn = true;

/** Installs a member record, or nobody, and brings the page up to date. */
export function setMe(member: Member | null): void {
  const before = S.me;
  S.me = member;
  paint('acct');
  for (const step of registered.member) step(member, !before !== !member);
  if (!S.snap) return;
  paint('side', 'now');
  if (!drawPersonal()) paint('lib');
}

/** Whether the member agreed to stand in the world rankings. */
function setGameRank(on: boolean): void {
  if (!S.me || S.me.game_rank === on) return;
  S.me = { ...S.me, game_rank: on };
  drawPersonal();
}

/** Draws the view on screen again when it shows something else to another member. */
function drawPersonal(): boolean {
  const personal = !!registered.views.get(current().name)?.personal;
  if (personal) render();
  return personal;
}

/** The member's artist channels, the newest first. */
export function myArtists(): ArtistChannel[] {
  return [...(S.me?.channels?.artists ?? [])].sort((a, b) => (Number(b.id) || 0) - (Number(a.id) || 0));
}

/** The service didn't say who is signed in. Until it does, a member looks like a guest. */
let unsure = false;

async function askWho(): Promise<void> {
  try {
    const { member, offline = false } = await tvr.account.me();
    unsure = offline;
    if (member || !offline) setMe(member);
  } catch {
    canSignIn = false;
    paint('acct');
  }
}

function askAgain(): void {
  if (unsure) void askWho();
}

onSnapshot(askAgain);

atStart('account', () => {
  tvr.account.onChange((member) => {
    if (!member !== !S.me || member?.name !== S.me?.name) setMe(member);
    else if (member && S.me) setGameRank(member.game_rank);
  });
  void askWho();
  addEventListener('online', askAgain);
});
