// Workers on the accounts: uploaded files and programs, versions, buckets and addresses, as far as the player's calls
// reach. A version that is live can really run (see `running.ts`).
import { createHash, randomUUID } from 'node:crypto';
import { extname } from 'node:path';
import type { Call, Reply } from '../service/loopback.ts';

/** How many files Cloudflare wants in one upload. */
const BATCH = 40;

/** What can go wrong on the side of Cloudflare; a test switches it on and off. */
export type Troubles = {
  /** Storage isn't turned on for the account. */
  r2Off?: boolean;
  /** Names of sub-domains that others have. */
  taken?: string[];
  batchRefused?: boolean;
  programRefused?: boolean;
  schedulesRefused?: boolean;
  /** The list of deployments comes empty. */
  noDeployments?: boolean;
  rollbackRefused?: boolean;
  /** So many requests to a deployed site still get this status, as on a new address. */
  opening?: { status: number; times: number };
};

/** What one upload made: the program, its files and its settings. Versions stay as they are. */
export type Version = {
  id: string;
  program: string;
  compatibilityDate: string;
  compatibilityFlags: string[];
  /** The bucket's name by the name under which the program knows it. */
  buckets: Record<string, string>;
  vars: Record<string, string>;
  secrets: Record<string, string>;
  /** The content of each static file by its path, and the rules for them. */
  files: Map<string, Buffer>;
  rules: Record<string, string>;
};
type Share = { version_id: string; percentage: number };
export type Script = {
  versions: Version[];
  /** The newest first. */
  deployments: { id: string; versions: Share[] }[];
  crons: string[];
  /** Its free address is turned on. */
  open: boolean;
};
export type Space = { subdomain?: string; buckets: string[]; scripts: Map<string, Script> };

type Manifest = Record<string, { hash: string; size: number }>;
type Binding = { type: string; name: string; text?: string; bucket_name?: string };
type Metadata = {
  main_module: string;
  compatibility_date: string;
  compatibility_flags?: string[];
  bindings: Binding[];
  assets: { jwt: string; config?: Record<string, string> };
  keep_bindings?: string[];
};

export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: number,
    message: string,
  ) {
    super(message);
  }
}

export function workers(troubles: Troubles) {
  const spaces = new Map<string, Space>();
  /** Every uploaded file by its hash; Cloudflare never wants one twice. */
  const stored = new Map<string, Buffer>();
  /** What an upload session was opened for, by its ticket. */
  const sessions = new Map<string, Manifest>();

  const space = (account: string): Space => {
    const one = spaces.get(account) ?? { buckets: [], scripts: new Map() };
    spaces.set(account, one);
    return one;
  };
  const missing = (manifest: Manifest) => [
    ...new Set(Object.values(manifest).flatMap(({ hash }) => (stored.has(hash) ? [] : [hash]))),
  ];

  /** Takes the files of one batch, each under its hash. The last one brings the ticket for the whole set. */
  async function takeFiles(ticket: string, call: Call): Promise<Reply> {
    const manifest = sessions.get(ticket);
    if (!manifest) throw new Refusal(401, 10_013, 'The upload session is not valid');
    if (troubles.batchRefused)
      return { json: { success: false, errors: [{ code: 10_015, message: 'Upload failed' }] } };
    for (const [hash, part] of await formOf(call)) {
      const text = typeof part === 'string' ? part : await part.text();
      const content = Buffer.from(text, 'base64');
      const [path, wanted] = Object.entries(manifest).find(([, file]) => file.hash === hash) ?? [];
      const real = createHash('sha256').update(text + extname(path ?? '').slice(1));
      if (wanted?.size !== content.length || real.digest('hex').slice(0, 32) !== hash)
        throw new Refusal(400, 10_016, `${hash} is not what the manifest says`);
      stored.set(hash, content);
    }
    return missing(manifest).length > 0 ? good({}) : { ...good({ jwt: ticket }), status: 201 };
  }

  async function takeProgram(account: string, name: string, call: Call): Promise<unknown> {
    if (troubles.programRefused) throw new Refusal(500, 10_001, 'The program could not be stored');
    const form = await formOf(call);
    const metadata: Metadata = JSON.parse(await textOf(form, 'metadata'));
    const { bindings, assets } = metadata;
    const manifest = sessions.get(assets.jwt);
    if (!manifest || missing(manifest).length > 0) throw new Refusal(400, 100_011, 'The static files are not complete');
    const ofType = (type: string) => bindings.filter((one) => one.type === type);
    const buckets = Object.fromEntries(ofType('r2_bucket').map((one) => [one.name, one.bucket_name ?? '']));
    const unknown = Object.values(buckets).find((bucket) => !space(account).buckets.includes(bucket));
    if (unknown !== undefined) throw new Refusal(400, 10_085, `R2 bucket '${unknown}' not found`);

    const script = space(account).scripts.get(name) ?? { versions: [], deployments: [], crons: [], open: false };
    const kept = metadata.keep_bindings?.includes('secret_text') ? liveOf(script)?.secrets : {};
    const version: Version = {
      id: randomUUID(),
      program: await textOf(form, metadata.main_module),
      compatibilityDate: metadata.compatibility_date,
      compatibilityFlags: metadata.compatibility_flags ?? [],
      buckets,
      vars: Object.fromEntries(ofType('plain_text').map((one) => [one.name, one.text ?? ''])),
      secrets: { ...kept },
      files: new Map(Object.entries(manifest).map(([path, { hash }]) => [path, stored.get(hash)!])),
      rules: assets.config ?? {},
    };
    script.versions.push(version);
    script.deployments.unshift({ id: randomUUID(), versions: [{ version_id: version.id, percentage: 100 }] });
    space(account).scripts.set(name, script);
    return { id: name };
  }

  /** Everything below an account but the files, which come with a ticket in place of the token. */
  async function answer(account: string, route: string, call: Call): Promise<unknown> {
    const own = space(account);
    const body = call.json as Record<string, never>;
    if (route === 'POST r2/buckets') {
      if (troubles.r2Off) throw new Refusal(403, 10_042, 'Please enable R2 through the Cloudflare Dashboard.');
      if (own.buckets.includes(body['name']!)) throw new Refusal(409, 10_004, 'The bucket already exists.');
      own.buckets.push(body['name']!);
      return { name: body['name'] };
    }
    if (route === 'GET workers/subdomain') {
      if (!own.subdomain) throw new Refusal(404, 10_007, 'There is no sub-domain yet');
      return { subdomain: own.subdomain };
    }
    if (route === 'PUT workers/subdomain') {
      const name: string = body['subdomain']!;
      if (troubles.taken?.includes(name)) throw new Refusal(409, 10_032, 'The sub-domain is not available');
      own.subdomain = name;
      return { subdomain: name };
    }

    const [, method, name, part = ''] = /^([A-Z]+) workers\/scripts\/([\w-]+)(?:\/([\w-]+))?$/.exec(route) ?? [];
    if (!name) throw new Refusal(404, 7003, `Could not route to ${call.path}`);
    if (part === 'assets-upload-session') {
      const { manifest } = body as unknown as { manifest: Manifest };
      const jwt = randomUUID();
      sessions.set(jwt, manifest);
      const wanted = missing(manifest);
      const buckets = [];
      while (wanted.length > 0) buckets.push(wanted.splice(0, BATCH));
      return { jwt, buckets };
    }
    if (`${method} ${part}` === 'PUT ') return takeProgram(account, name, call);

    const script = own.scripts.get(name);
    if (!script) throw new Refusal(404, 10_007, 'This Worker does not exist on your account.');
    switch (`${method} ${part}`) {
      case 'GET settings':
        return { bindings: Object.entries(liveOf(script)!.vars).map(([key, text]) => ({ name: key, text })) };
      case 'PUT schedules':
        if (troubles.schedulesRefused) throw new Refusal(400, 10_102, 'The schedule is not valid');
        script.crons = (body as unknown as { cron: string }[]).map(({ cron }) => cron);
        return { schedules: script.crons };
      case 'POST subdomain':
        script.open = body['enabled'] === true;
        return { enabled: script.open };
      case 'GET deployments':
        return { deployments: troubles.noDeployments ? [] : script.deployments };
      case 'POST deployments': {
        const { versions } = body as unknown as { versions: Share[] };
        const known = versions.every((one) => script.versions.some(({ id }) => id === one.version_id));
        if (troubles.rollbackRefused || !known) throw new Refusal(400, 10_092, 'There is no such version');
        script.deployments.unshift({ id: randomUUID(), versions });
        return script.deployments[0];
      }
    }
    throw new Refusal(404, 7003, `Could not route to ${call.path}`);
  }

  return { space, takeFiles, answer };
}

/** The version that serves most of the requests. */
export function liveOf({ versions, deployments }: Script): Version | undefined {
  const [most] = [...(deployments[0]?.versions ?? [])].sort((a, b) => b.percentage - a.percentage);
  return versions.find(({ id }) => id === most?.version_id);
}

export function good(result: unknown): Reply {
  return { json: { success: true, errors: [], messages: [], result } };
}

async function formOf({ headers, body }: Call): Promise<FormData> {
  return new Response(body, { headers: { 'content-type': headers['content-type'] ?? '' } }).formData();
}

async function textOf(form: FormData, name: string): Promise<string> {
  const part = form.get(name);
  if (part === null) throw new Refusal(400, 10_021, `The part ${name} is missing`);
  return typeof part === 'string' ? part : part.text();
}
