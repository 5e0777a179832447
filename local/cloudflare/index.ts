// The part of Cloudflare's interface that an artist site asks: which accounts a token opens, and how much of the free
// allowance an account has used. A test says which tokens there are and what was measured.
import { type Answer, type Call, type Loopback, listen, type Reply } from '../service/loopback.ts';
import { type Field, parseQuery, type Value } from './graphql.ts';

export type { Answer, Call };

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

/** What a token opens: accounts by id. It may be unable to list them, or to read their measurements. */
export type Token = { accounts: string[]; lists?: boolean; analytics?: boolean };

export type CloudflareOptions = {
  port?: number;
  accounts?: Account[];
  /** By the token's text. Without them every token opens every account. */
  tokens?: Record<string, Token>;
};

export type Cloudflare = Loopback & {
  /** What the site's setting for Cloudflare's interface holds. */
  api: string;
  accounts: Account[];
  tokens: Record<string, Token> | undefined;
};

const BASE = '/client/v4';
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
  const server = await listen(options.port ?? 0, (call) => {
    const given = /^Bearer (\S+)$/.exec(call.headers['authorization'] ?? '')?.[1];
    if (!given) return refuse(400, 6003, 'Invalid request headers');
    const { accounts, tokens } = cloudflare;
    const token = tokens ? tokens[given] : { accounts: accounts.map((one) => one.id) };
    if (!token) return refuse(403, 9109, 'Invalid access token');
    const route = `${call.method} ${call.path}`;
    if (route === `GET ${BASE}/accounts`) return listed(accounts, token, Number(call.query['per_page'] ?? 20));
    if (route === `POST ${BASE}/graphql`) return measured(accounts, token, call);
    return refuse(404, 7003, `Could not route to ${call.path}`);
  });
  const cloudflare: Cloudflare = {
    ...server,
    api: server.url + BASE,
    accounts: options.accounts ?? [account()],
    tokens: options.tokens,
  };
  return cloudflare;
}

function refuse(status: number, code: number, message: string): Reply {
  return { status, json: { success: false, errors: [{ code, message }], messages: [], result: null } };
}

function listed(accounts: Account[], token: Token, size: number): Reply {
  const seen = token.lists === false ? [] : accounts.filter((one) => token.accounts.includes(one.id));
  const result = seen.slice(0, size).map(({ id, name }) => ({ id, name, type: 'standard' }));
  return { json: { success: true, errors: [], messages: [], result } };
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
