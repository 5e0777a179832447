// The social networks that an artist can name, and where their buttons lead.
import networks from '../../../common/networks.json';
import type { Site } from '../../../common/snapshot.ts';

/** Names by key, in the order in which they are shown. Each network has an icon `s-` and its key. */
export const SNS_NAME: Readonly<Record<string, string>> = Object.fromEntries(
  networks.socials.map(({ key, name }) => [key, name]),
);

export function networkName(key: string): string {
  return Object.hasOwn(SNS_NAME, key) ? SNS_NAME[key]! : key;
}

/** The networks that a channel has an account on. */
export function snsHas(site: Site): string[] {
  return Object.keys(SNS_NAME).filter((key) => site.sns?.includes(key) || Object.hasOwn(site.sl ?? {}, key));
}

/** The artist's own page there; without a usable link the page of the artist's site that leads on to it. */
export function snsUrl(site: Site, key: string): string {
  const link = site.sl?.[key];
  return isWeb(link) ? link : `${(site.u ?? '').replace(/\/$/, '')}/#/links/${key}`;
}

export function isWeb(address: unknown): address is string {
  return typeof address === 'string' && /^https?:\/\//i.test(address);
}
