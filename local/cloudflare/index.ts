// Cloudflare as far as the player and the artist sites ask it: which accounts a token opens, how much of the free
// allowance an account has used, and Workers with their buckets and addresses. What is uploaded really runs. A test says
// which tokens there are, what was measured, and what goes wrong.
import { type Answer, type Call, type Loopback, listen, type Reply } from '../service/loopback.ts';
import { type Field, parseQuery, type Value } from './graphql.ts';
import { type Running, run } from './running.ts';
import { good, Refusal, type Space, type Troubles, workers } from './workers.ts';

export type { Answer, Call, Troubles };

/** A measurement; without a time it was made just now. */
export type Row = { datetime?: string; [name: string]: string | number | undefined };

export type Account = {
  /** 32 lower-case hexadecimal digits. */
  id: string;
  name: string;
  /** `{ requests }` */
  workersInvocationsAdaptive: Row[];
  /** `{ actionType, requests }` */
  r2OperationsAdaptiveGroups: Row[];
  /** `{ bucketName, payloadSize, metadataSize }` */
  r2StorageAdaptiveGroups: Row[];
};

/** What a token opens: accounts by id. It may be unable to list them, to read their measurements, or to change them. */
export type Token = { accounts: string[]; lists?: boolean; analytics?: boolean; edits?: boolean };

export type CloudflareOptions = {
  port?: number;
  accounts?: Account[];
  /** By the token's text. Without them every token opens every account. */
  tokens?: Record<string, Token>;
  /** Settings that every deployed program gets besides its own, such as where the service answers. */
  env?: Record<string, string | undefined>;
  /** Where a deployed program's requests to the outside really go. */
  lead?: (url: URL) => string | undefined;
  /** Fires the schedules of the deployed program at the start of every minute, as the real one does. */
  everyMinute?: boolean;
};

export type Cloudflare = Loopback & {
  /** What the site's setting for Cloudflare's interface holds. */
  api: string;
  accounts: Account[];
  tokens: Record<string, Token> | undefined;
  troubles: Troubles;
  /** What lies on an account: by default on the first. */
  space(account?: string): Space;
  /** The Worker whose address was turned on last. All deployed sites share this computer's one address for them. */
  deployed: Omit<Running, 'stop'>;
};

const BASE = '/client/v4';
const ON_ACCOUNT = /^\/client\/v4\/accounts\/([0-9a-f]{32})\/(.+)$/;
const DATA = ['workersInvocationsAdaptive', 'r2OperationsAdaptiveGroups', 'r2StorageAdaptiveGroups'] as const;

/** An account with some use, for a demo; its fields can be given. */
export function account(fields: Partial<Account> = {}): Account {
  return {
    id: 'c0ffee00c0ffee00c0ffee00c0ffee00',
    name: 'My account',
    workersInvocationsAdaptive: [{ requests: 1840 }],
    r2OperationsAdaptiveGroups: [
      { actionType: 'PutObject', requests: 412 },
      { actionType: 'GetObject', requests: 9380 },
    ],
    r2StorageAdaptiveGroups: [{ bucketName: 'site', payloadSize: 214_000_000, metadataSize: 96_000 }],
    ...fields,
  };
}

export async function startCloudflare(options: CloudflareOptions = {}): Promise<Cloudflare> {
  const troubles: Troubles = {};
  const { space, takeFiles, answer } = workers(troubles);
  /** Account and name of the Worker that was opened last. */
  let opened: [account: string, name: string] | undefined;
  const server = await listen(options.port ?? 0, async (call) => {
    const given = /^Bearer (\S+)$/.exec(call.headers['authorization'] ?? '')?.[1];
    if (!given) return refuse(400, 6003, 'Invalid request headers');
    const route = `${call.method} ${call.path}`;
    const [, account = '', part = ''] = ON_ACCOUNT.exec(call.path) ?? [];
    try {
      if (part === 'workers/assets/upload') return await takeFiles(given, call);
      const { accounts, tokens } = cloudflare;
      const token = tokens ? tokens[given] : { accounts: accounts.map((one) => one.id) };
      if (!token) return refuse(403, 9109, 'Invalid access token');
      if (route === `GET ${BASE}/accounts`) return listed(accounts, token, Number(call.query['per_page'] ?? 20));
      if (route === `POST ${BASE}/graphql`) return measured(accounts, token, call);
      if (!part) return refuse(404, 7003, `Could not route to ${call.path}`);
      if (!token.accounts.includes(account) || token.edits === false)
        return refuse(403, 10_000, 'Authentication error');
      const result = await answer(account, `${call.method} ${part}`, call);
      const [, script] = /^workers\/scripts\/([^/]+)\/subdomain$/.exec(part) ?? [];
      if (script) opened = [account, script];
      return good(result);
    } catch (error) {
      if (error instanceof Refusal) return refuse(error.status, error.code, error.message);
      throw error;
    }
  });
  const api = server.url + BASE;
  const open = () => {
    const script = opened && space(opened[0]).scripts.get(opened[1]);
    return script?.open ? script : undefined;
  };
  const { stop, ...deployed } = await run({
    open,
    troubles,
    env: { TVR_CF_API_BASE: api, ...options.env },
    lead: options.lead,
    everyMinute: options.everyMinute,
  });
  const cloudflare: Cloudflare = {
    ...server,
    api,
    accounts: options.accounts ?? [account()],
    tokens: options.tokens,
    troubles,
    space: (id = cloudflare.accounts[0]!.id) => space(id),
    deployed,
    async close() {
      await Promise.all([server.close(), stop()]);
    },
  };
  return cloudflare;
}

function refuse(status: number, code: number, message: string): Reply {
  return { status, json: { success: false, errors: [{ code, message }], messages: [], result: null } };
}

function listed(accounts: Account[], token: Token, size: number): Reply {
  const seen = token.lists === false ? [] : accounts.filter((one) => token.accounts.includes(one.id));
  const result = seen.slice(0, size).map(({ id, name }) => ({ id, name, type: 'standard' }));
  return good(result);
}

function measured(accounts: Account[], token: Token, call: Call): Reply {
  const query = (call.json as { query?: unknown } | undefined)?.query;
  if (typeof query !== 'string')
    return { status: 400, json: { data: null, errors: [{ message: 'query is missing' }] } };
  try {
    const viewer = parseQuery(query).find((field) => field.name === 'viewer');
    if (!viewer) throw new Error('unknown field');
    const found = viewer.fields.map((field) => {
      if (field.name !== 'accounts') throw new Error(`unknown field "${field.name}"`);
      const { accountTag } = (field.args['filter'] ?? {}) as { accountTag?: string };
      const one = accounts.find((account) => account.id === accountTag && token.accounts.includes(account.id));
      if (!one || token.analytics === false) throw new Error('not authorized for that account');
      return [field.alias, [Object.fromEntries(field.fields.map((part) => [part.alias, rowsOf(one, part)]))]];
    });
    return { json: { data: { [viewer.alias]: Object.fromEntries(found) }, errors: null } };
  } catch (error) {
    return { json: { data: null, errors: [{ message: (error as Error).message }] } };
  }
}

/** One line for each combination of the dimensions asked for, with sums and maxima over what was measured. */
function rowsOf(account: Account, field: Field): object[] {
  const name = DATA.find((one) => one === field.name);
  if (!name) throw new Error(`unknown field "${field.name}"`);
  const {
    filter = {},
    limit,
    orderBy = [],
  } = field.args as { filter?: Record<string, Value>; limit?: Value; orderBy?: string[] };
  if (typeof limit !== 'number') throw new Error(`"${name}" needs a limit`);
  const from = Date.parse(String(filter['datetime_geq']));
  const to = Date.parse(String(filter['datetime_leq']));
  if (Number.isNaN(from) || Number.isNaN(to))
    throw new Error(`"${name}" needs a filter of datetime_geq and datetime_leq`);
  const asked = (part: string) => field.fields.find((one) => one.name === part)?.fields.map((one) => one.name) ?? [];
  const dimensions = asked('dimensions');

  const groups = new Map<string, Record<string, Record<string, unknown>>>();
  for (const measuredRow of account[name]) {
    const row: Row = { datetime: new Date(to).toISOString(), ...measuredRow };
    const time = Date.parse(row.datetime!);
    if (time < from || time > to) continue;
    const key = JSON.stringify(dimensions.map((one) => row[one]));
    const group = groups.get(key) ?? { dimensions: {}, sum: {}, max: {} };
    groups.set(key, group);
    for (const one of dimensions) group['dimensions']![one] = row[one];
    for (const one of asked('sum')) group['sum']![one] = Number(group['sum']![one] ?? 0) + Number(row[one] ?? 0);
    for (const one of asked('max'))
      group['max']![one] = Math.max(Number(group['max']![one] ?? 0), Number(row[one] ?? 0));
  }
  const rows = [...groups.values()];
  for (const order of orderBy) {
    const [by, way] = order.split(/_(?=ASC$|DESC$)/) as [string, string];
    const value = (row: (typeof rows)[number]) => String(row['dimensions']![by] ?? '');
    rows.sort((a, b) => value(a).localeCompare(value(b)) * (way === 'DESC' ? -1 : 1));
  }
  return rows.slice(0, limit).map((row) => Object.fromEntries(field.fields.map((one) => [one.alias, row[one.name]])));
}
