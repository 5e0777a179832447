// Small rules about artist sites that the jobs and the page's screens share.

const MULTI_ADMIN = /^https?:\/\/[^/]+\/s\/[a-z0-9-]{1,40}\/admin\/?$/;
const SLUG_MAX = 30;

/** Whether an admin page belongs to a Worker that can hold any number of channels. */
export const isMultiBase = (admin: string) => MULTI_ADMIN.test(admin);

/** A name as part of an address; empty when it has no Latin letter or digit. */
export function slug(text: string): string {
  const dashed = text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-');
  return dashed
    .replace(/^-+|-+$/g, '')
    .slice(0, SLUG_MAX)
    .replace(/-+$/, '');
}

/** -1, 0 or 1: how two versions stand to each other. */
export function cmp(a: string, b: string): number {
  const [left, right] = [a.split('.'), b.split('.')];
  for (const i of [0, 1, 2]) {
    const difference = Number(left[i] ?? 0) - Number(right[i] ?? 0);
    if (difference) return Math.sign(difference);
  }
  return 0;
}
