// Answers what the page asks about guestbooks.
import { accApi, accMe, onSignedOut, pubMember } from '../account/member.ts';
import { okSiteUrl, request, USER_AGENT } from '../base/http.ts';
import type { Answer } from '../bridge/kinds.ts';
import { handle, push } from '../bridge/serve.ts';
import { make } from './guestbook.ts';
import { gbArtistPass, gbIdentity, gbPass, gbPassClear, withoutPass } from './passes.ts';

/**
 * One book for all handlers, hence one memo. gbPass is handed over as a function, so each call
 * takes the pass of the moment.
 */
const book = make({ request, pass: gbPass, okSiteUrl, agent: USER_AGENT, now: Date.now });

onSignedOut(async () => {
  gbPassClear();
  book.clear();
});

handle('gb.me', () => gbIdentity(pubMember()?.verified !== false));

handle('gb.list', book.list);

handle('gb.post', async (site, text, secret, artist) => {
  // Without an artist, post is left to take the member's own pass.
  if (!artist) return book.post(site, text, secret);
  const as = await gbArtistPass(artist);
  if (as.ok) return book.post(site, text, secret, as.pass);
  return { ok: false, error: as.error === 'err.not_found' ? 'err.gb.not_my_artist' : as.error };
});

// Of a good pass, only the four fields that withoutPass picks go to the page.
handle('gb.artist', async (id) => {
  const artist = await gbArtistPass(id);
  return artist.ok ? { ok: true, ...withoutPass(artist) } : artist;
});

handle('gb.edit', book.edit);
handle('gb.remove', book.remove);

handle('gb.verifyEmail', async (): Promise<Answer<{ sent: boolean; verified: boolean }>> => {
  // No answer at all ends as net, the same as a refusal without an error code.
  const answer = await accApi('POST', '/api/v1/me/verify-email', {}).catch(() => undefined);
  if (!answer?.ok) return { ok: false, error: answer?.error ?? 'net' };
  const [sent, verified] = [!!answer['sent'], !!answer['verified']];
  // With the address confirmed the service has passes for the member.
  if (verified) {
    // pubMember() is read after accMe has finished, so the page is told the state after that call.
    await accMe();
    push('account.onChange', pubMember());
  }
  return { ok: true, sent, verified };
});
