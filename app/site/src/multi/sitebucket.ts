// One bucket for all sites of a deployment: each site sees only what lies under its own prefix, as if it had a bucket to
// itself. A few objects are the deployment's and common to all, above all the one admin account.
import type { Bucket, Env } from '../common/env.ts';
import { KEY } from '../store/objects.ts';

const MAX_VIEWS = 2000;
const TODO = '_todo/';
const SHARED = new Set<string>([KEY.admin, KEY.usage, 'meta/fields.json', 'meta/fields_check', 'meta/ai-tools.json']);
const SHARED_PREFIX = 'meta/login_fail/';
/** Work that a site still owes. Whoever leaves one of these also leaves the site's mark for the scheduled run. */
const OWED: readonly string[] = [KEY.ping, KEY.todoRegister, KEY.todoCommit, KEY.todoAlbumPub, KEY.todoDelete];

export const sitePrefix = (site: string) => `s/${site}/`;
export const todoKey = (site: string) => TODO + site;

export function isShared(key: string): boolean {
  return SHARED.has(key) || key.startsWith(SHARED_PREFIX);
}

/** A site's view of the bucket, with the operations of the bucket itself. */
class SiteBucket {
  readonly bucket: Bucket;
  readonly site: string;
  readonly #prefix: string;

  constructor(bucket: Bucket, site: string) {
    this.bucket = bucket;
    this.site = site;
    this.#prefix = sitePrefix(site);
  }

  #key(key: string): string {
    return isShared(String(key)) ? String(key) : this.#prefix + key;
  }

  head(key: string): Promise<R2Object | null> {
    return this.bucket.head(this.#key(key));
  }

  get(key: string, options?: R2GetOptions): Promise<R2ObjectBody | null> {
    return this.bucket.get(this.#key(key), options);
  }

  async put(key: string, value: Parameters<Bucket['put']>[1], options?: R2PutOptions): Promise<R2Object | null> {
    const stored = await this.bucket.put(this.#key(key), value, options);
    if (stored && OWED.includes(key)) await this.#mark().catch(() => this.#mark().catch(() => {}));
    return stored;
  }

  #mark(): Promise<unknown> {
    return this.bucket.put(todoKey(this.site), '1');
  }

  delete(keys: string | string[]): Promise<void> {
    return this.bucket.delete(Array.isArray(keys) ? keys.map((key) => this.#key(key)) : this.#key(keys));
  }

  async list(options: R2ListOptions = {}): Promise<R2Objects> {
    const page = await this.bucket.list({ ...options, prefix: this.#prefix + (options.prefix ?? '') });
    const cut = (key: string) => key.slice(this.#prefix.length);
    const objects = page.objects.map(({ key, size, etag, httpEtag, uploaded, httpMetadata, customMetadata }) => {
      return { key: cut(key), size, etag, httpEtag, uploaded, httpMetadata, customMetadata } as R2Object;
    });
    return { ...page, objects, delimitedPrefixes: page.delimitedPrefixes.map(cut) };
  }

  createMultipartUpload(key: string, options?: R2MultipartOptions): Promise<R2MultipartUpload> {
    return this.bucket.createMultipartUpload(this.#key(key), options);
  }

  resumeMultipartUpload(key: string, uploadId: string): R2MultipartUpload {
    return this.bucket.resumeMultipartUpload(this.#key(key), uploadId);
  }
}

const views = new Map<string, SiteBucket>();

function siteBucket(env: Env, site: string): Bucket {
  let view = views.get(site);
  if (view?.bucket !== env.BUCKET) {
    view = new SiteBucket(env.BUCKET, site);
    views.set(site, view);
    const [oldest] = views.keys();
    if (views.size > MAX_VIEWS && oldest !== undefined) views.delete(oldest);
  }
  return view as Bucket;
}

/** What one site is served with. */
export interface SiteEnv extends Env {
  TVR_SITE_NAME: string;
  DEPLOYMENT: Env;
}

/** The deployment's settings as one of its sites has them. `base` is the site's address, or empty where none is known. */
export function siteEnv(env: Env, site: string, base: string): SiteEnv {
  return {
    ...env,
    DEPLOYMENT: env,
    BUCKET: siteBucket(env, site),
    SITE_URL: base,
    TVR_SITE_NAME: site,
    TVR_STAT_HOST: `${site}.tvr-multi`,
    TVR_SLOT_SEED: `multi:${site}`,
    // Every site has its own registration and its artist's own login.
    TVR_SITE_ID: undefined,
    TVR_SITE_SECRET: undefined,
    TVR_ADMIN_TOKEN: undefined,
  };
}

/** The sites that have left a mark, each with the time before which nothing of it is due; the oldest mark first. */
export async function todoSites(env: Env): Promise<{ site: string; next: string }[]> {
  const found: R2Object[] = [];
  for (let page: R2Objects | undefined; !page || page.truncated; ) {
    const cursor: string | undefined = page?.truncated ? page.cursor : undefined;
    page = await env.BUCKET.list({ prefix: TODO, cursor, include: ['customMetadata'] });
    found.push(...page.objects);
  }
  return found
    .sort((a, b) => a.uploaded.getTime() - b.uploaded.getTime())
    .map(({ key, customMetadata }) => ({ site: key.slice(TODO.length), next: customMetadata?.['next'] ?? '' }));
}
