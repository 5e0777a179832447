// Runs the Worker that is live, in the same runtime as at Cloudflare, and hands it every request that comes to its
// address. That address stays the same over all versions, and so does what lies in the bucket.
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type Site, startSite } from '../site/index.ts';
import { liveOf, type Script, type Troubles, type Version } from './workers.ts';

const HOST = '127.0.0.1';

export type Running = {
  /** Where the deployed site answers, without a slash at the end. */
  url: string;
  /** The site as the live version runs it, for a look into its bucket. */
  site(): Promise<Site>;
  /** Fires the schedules that the Worker was given. */
  tick(time?: number | Date): Promise<void>;
  stop(): Promise<void>;
};

export type RunOptions = {
  /** The Worker whose address is turned on, if there is one. */
  open(): Script | undefined;
  troubles: Troubles;
  /** Settings that every deployed program gets besides its own, such as where the service answers. */
  env: Record<string, string | undefined>;
  lead?: (url: URL) => string | undefined;
  /** Fires the schedules by the clock, too; without it they wait for `tick`. */
  everyMinute?: boolean;
};

export async function run({ open, troubles, env, lead, everyMinute = false }: RunOptions): Promise<Running> {
  let folder: string | undefined;
  let live: { version: Version; site: Site } | undefined;
  /** One change of versions after the other. */
  let changing: Promise<unknown> = Promise.resolve();

  const start = async (version: Version): Promise<Site> => {
    // What is uploaded once more without a change needs no new start.
    if (live && isDeepStrictEqual({ ...live.version, id: version.id }, version)) return live.site;
    await live?.site.stop();
    live = undefined;
    folder ??= await mkdtemp(join(tmpdir(), 'cloudflare-'));
    const build = join(folder, version.id);
    await writeFiles(build, version);
    const site = await startSite({
      build,
      data: join(folder, 'buckets'),
      env: { ...env, ...version.vars, ...version.secrets },
      lead,
      everyMinute: everyMinute && open()?.crons.length !== 0,
      runtime: {
        compatibilityDate: version.compatibilityDate,
        compatibilityFlags: version.compatibilityFlags,
        r2Buckets: version.buckets,
        analyticsEngineDatasets: {},
      },
    });
    live = { version, site };
    return site;
  };
  const site = () => {
    const version = liveOf(open() ?? { versions: [], deployments: [], crons: [], open: false });
    if (!version) return Promise.reject(new Error('No Worker has an address here.'));
    const started = changing.then(() => start(version));
    changing = started.catch(() => {});
    return started;
  };

  const server = createServer(async (request, response) => {
    const { opening } = troubles;
    if (opening && opening.times-- > 0) return void response.writeHead(opening.status).end();
    if (!open()) return void response.writeHead(404).end();
    try {
      handOn(request, response, (await site()).url);
    } catch (error) {
      // A program that doesn't start is an error of its own at Cloudflare.
      response.writeHead(500).end(String(error));
    }
  });
  await new Promise<void>((resolve) => server.listen(0, HOST, resolve));
  return {
    url: `http://${HOST}:${(server.address() as AddressInfo).port}`,
    site,
    async tick(time) {
      const running = await site();
      for (const _ of open()!.crons) await running.scheduled(time);
    },
    async stop() {
      server.closeAllConnections();
      server.close();
      await changing;
      await live?.site.stop();
      if (folder) await rm(folder, { recursive: true, force: true });
    },
  };
}

function handOn(request: IncomingMessage, response: ServerResponse, to: string) {
  const { method, url, headers } = request;
  const onward = httpRequest(to + url, { method, headers, agent: false }, (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.pipe(response);
  });
  onward.on('error', () => response.destroy());
  request.pipe(onward);
}

async function writeFiles(build: string, { program, files, rules }: Version) {
  const all: [string, string | Buffer][] = [
    ['worker.js', program],
    ...[...files].map(([path, content]): [string, Buffer] => [`public${path}`, content]),
    ...Object.entries(rules).map(([name, text]): [string, string] => [`public/${name}`, text]),
  ];
  for (const [name, content] of all) {
    await mkdir(dirname(join(build, name)), { recursive: true });
    await writeFile(join(build, name), content);
  }
}
