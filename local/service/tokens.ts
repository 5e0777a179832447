// Everything the service signs: commands and admin passes for artist sites (with the secret that the site made), and
// the guestbook passes of members (with the service's own key).
import { createHmac, createPrivateKey, createPublicKey, generateKeyPairSync, randomBytes, sign } from 'node:crypto';

/** Seconds that a command, an admin pass and a guestbook pass are good for. */
const COMMAND = 600;
const ADMIN_PASS = 600;
const GUESTBOOK_PASS = 30 * 86_400;

/** Closing and deleting are signed alike; every other action has its own word in front. */
const WORD: Record<string, string> = { delete: 'close' };

export const KEY_ID = 'k1';

/** The proof that a site with this secret gives for a challenge. */
export function proofOf(secret: string, challenge: string): string {
  return hmac(secret, `verify:${challenge}`);
}

/** A command to a site: who, what, until when, and the action's own fields. The fields must be plain ASCII. */
export function commandToken(site: { id: string; secret: string }, action: string, fields: object = {}): string {
  const payload = { s: site.id, a: action, e: now() + COMMAND, ...fields };
  return signed(site.secret, WORD[action] ?? action, payload);
}

/** Opens the site's admin screen once; `keep` asks for a long session. */
export function adminPass(site: { id: string; secret: string }, keep: boolean, fields: object = {}): string {
  const nonce = randomBytes(16).toString('hex');
  const payload = { s: site.id, a: 'adminpass', n: nonce, e: now() + ADMIN_PASS, k: keep, ...fields };
  return signed(site.secret, 'adminpass', payload);
}

function signed(secret: string, word: string, payload: object): string {
  const text = Buffer.from(JSON.stringify(payload)).toString('base64url');
  return `${text}.${hmac(secret, `${word}:${text}`)}`;
}

function hmac(secret: string, text: string): string {
  return createHmac('sha256', secret).update(text).digest('hex');
}

export type PassWriter = { member: number; name: string; avatar?: string; page?: string; artist?: string };

export function newPassKey(): string {
  return generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'der' }).toString('base64');
}

/** The public half in the form of the key list. */
export function publicKey(passKey: string): string {
  return createPublicKey(privateKey(passKey)).export({ format: 'jwk' }).x as string;
}

export function guestbookPass(passKey: string, who: PassWriter, fields: object = {}): { pass: string; exp: number } {
  const exp = now() + GUESTBOOK_PASS;
  const payload = {
    v: 1,
    k: KEY_ID,
    m: who.member,
    n: who.name,
    ...(who.avatar ? { a: who.avatar } : {}),
    ...(who.page ? { c: who.page } : {}),
    iat: now(),
    exp,
    ...(who.artist ? { t: 'a', ar: who.artist } : {}),
    ...fields,
  };
  const text = Buffer.from(JSON.stringify(payload)).toString('base64url');
  return { pass: `${text}.${sign(null, Buffer.from(text), privateKey(passKey)).toString('base64url')}`, exp };
}

function privateKey(passKey: string) {
  return createPrivateKey({ key: Buffer.from(passKey, 'base64'), type: 'pkcs8', format: 'der' });
}

function now(): number {
  return Math.floor(Date.now() / 1000);
}
