// The Tavrin service on one computer. It does what the programs expect of the real one: artist sites register and
// ping, members sign in, plays and likes are counted, and all songs reach the players as one catalog snapshot. A test
// starts it in its own process, reads what arrived and chooses answers.
import type { Snapshot } from '../../app/common/snapshot.ts';
import { accountRoutes } from './account.ts';
import { chartRoutes } from './charts.ts';
import { documentRoutes, newestPackage } from './documents.ts';
import { addressUnder, throughHandle } from './handles.ts';
import { type Call, type Loopback, listen, type Reply } from './loopback.ts';
import { logIn, newMember } from './members.ts';
import { playerRoutes } from './players.ts';
import { publisher } from './published.ts';
import { command, gatherer, siteRoutes } from './sites.ts';
import { type MemberRecord, openStore, type SiteRecord } from './state.ts';
import { adminPass } from './tokens.ts';
import { type Documents, fail, find, type World } from './world.ts';

export { type Answer, type Call, PortInUse } from './loopback.ts';
export type { MemberRecord, SiteRecord } from './state.ts';

/** Web pages exist under a language prefix, too; here they read the same. */
const LANGUAGE = /^\/(?:ko|ja|zh-tw|es|pt-br|fr|de|it|ru|id|vi|th|tr|hi)(?:\/|$)/;

export type ServiceOptions = {
  /** 0 or nothing takes any free port. */
  port?: number;
  /** The folder that keeps its state over restarts; without one it forgets everything. */
  data?: string;
  /** A catalog to begin with, or how to make it for the service's address; the songs of the registered sites join. */
  catalog?: Snapshot | ((home: string) => Snapshot);
  /** The recordings of the demo catalog, as `local/demo/music` renders them. Without them its songs are tones. */
  audioDir?: string;
  /** The folder into which `scripts/pack-site.mjs` packed new versions of the artist site. The newest is announced. */
  packages?: string;
  /** Texts of song prompts by track number, for songs of the given catalog. */
  prompts?: Record<number, string>;
};

export type NewMember = {
  email: string;
  name?: string;
  password?: string;
  handle?: string;
  verified?: boolean;
  gameRank?: boolean;
};

/** A login as a client holds it: the cookie header to send and the form token. */
export type Session = { cookie: string; csrf: string };

export type Service = Loopback & {
  /** What the site's setting for the service's interface holds. */
  api: string;
  sites: SiteRecord[];
  members: MemberRecord[];
  /** The snapshot as the players get it. */
  snapshot(): Snapshot;
  /** Changes fields of the snapshot (`poll`, `mirror`, `app`, `tracks` …) and makes a new one. */
  publish(changes?: Partial<Snapshot>): void;
  /** Whether plays batches are answered with a ticket. */
  tickets: boolean;
  documents: Documents;
  /** Where a browser on this computer finds the site with this handle. */
  under(handle: string): string;
  addMember(member: NewMember): MemberRecord;
  /** Signs the member in without the login page. */
  signIn(email: string): Session;
  /** Ends all logins of the member. */
  signOut(email: string): void;
  /** What the member does in the browser after the player has opened `/pc-link/{hash}`. */
  confirmLink(hash: string, email: string): void;
  /** Sends a signed command (`close`, `delete`, `tdel`, `langs`, `prompts`, `move`) to a registered site. */
  command(site: string, action: string, fields?: object): Promise<{ status: number; json: unknown }>;
  /** The admin page of a registered site with a pass that opens it. */
  adminUrl(site: string, keep?: boolean): string;
  /** Resolves when every catalog that a ping announced has been fetched or refused. */
  gathered(): Promise<void>;
  /** Why a site's catalog was refused, newest last. */
  refused: { site: string; reason: string }[];
};

export async function startService(options: ServiceOptions = {}): Promise<Service> {
  const store = openStore(options.data);
  const { state } = store;
  const { gather, gathered } = gatherer(() => world);
  let handle = (_call: Call): Reply | Promise<Reply> => ({ status: 503 });
  const server = await listen(options.port ?? 0, (call) => handle(call));
  const home = server.url;
  const given = typeof options.catalog === 'function' ? options.catalog(home) : options.catalog;
  const world: World = {
    options,
    store,
    state,
    home,
    published: publisher(given, state, home),
    documents: { versions: {}, blocked: { m: [], before: {} }, closed: { s: [] } },
    tickets: true,
    refused: [],
    gather,
  };
  if (options.packages) world.published.renew({ site_pkg: newestPackage(options.packages, home) });
  const account = accountRoutes(world);
  const routes = {
    ...siteRoutes(world),
    ...playerRoutes(world),
    ...documentRoutes(world),
    ...chartRoutes(world),
    ...account.routes,
  };
  handle = (call) => {
    const site = throughHandle(world, call);
    if (site) return site;
    const answer = find(routes, call) ?? find(routes, { ...call, path: call.path.replace(LANGUAGE, '/') });
    return answer ? answer() : fail(404, 'err.not_found');
  };

  const memberOf = (email: string) => {
    const member = state.members.find((one) => one.email === email.toLowerCase());
    if (!member) throw new Error(`There is no member ${email}.`);
    return member;
  };
  const siteOf = (id: string) => {
    const site = state.sites.find((one) => one.id === id);
    if (!site) throw new Error(`There is no site ${id}.`);
    return site;
  };
  return {
    ...server,
    api: `${home}/api/v1`,
    get sites() {
      return state.sites;
    },
    get members() {
      return state.members;
    },
    get tickets() {
      return world.tickets;
    },
    set tickets(on) {
      world.tickets = on;
    },
    documents: world.documents,
    refused: world.refused,
    gathered,
    under: (handle) => addressUnder(world, handle),
    snapshot: world.published.snapshot,
    publish: world.published.renew,
    addMember: (member) => newMember(world, member),
    signIn(email) {
      const { cookie, csrf } = logIn(world, memberOf(email));
      return { cookie, csrf };
    },
    signOut(email) {
      const { id } = memberOf(email);
      for (const [token, login] of Object.entries(state.logins)) if (login.member === id) delete state.logins[token];
      store.save();
    },
    confirmLink: (hash, email) => account.confirmLink(hash, memberOf(email).id),
    async command(id, action, fields) {
      const answer = await command(siteOf(id), action, fields);
      // A closed site leaves the catalog at once; it has no way to say so itself.
      if (answer.status === 200 && (action === 'close' || action === 'delete')) await gather(siteOf(id));
      return answer;
    },
    adminUrl: (id, keep = false) => `${siteOf(id).url}/admin/#pass=${adminPass(siteOf(id), keep)}`,
  };
}
