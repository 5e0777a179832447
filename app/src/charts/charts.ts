// The charts that don't fit into the catalog: by country, by language, rising, of longer times. They are files beside it,
// and the page asks for them one by one.
import { dataFile, readJson, writeAtomic } from '../base/files.ts';
import { hdr, LOCAL_BASE, request, USER_AGENT, unzip } from '../base/http.ts';
import { handle } from '../bridge/serve.ts';
import { onSnapshotChecked, snapCache } from '../catalog/snapshot.ts';
import { localCountry, settings } from '../program/settings.ts';
import { placeOf } from './files.ts';
import { chartStore } from './store.ts';

const FILE = 'charts-x.json';

const charts = chartStore({
  place: () => placeOf(snapCache?.chartsx, LOCAL_BASE || !!process.env.TVR_GAMES_TEST),
  async fetch(url, etag) {
    const headers = { 'User-Agent': USER_AGENT, ...(etag && { 'If-None-Match': etag }) };
    const { status, body, headers: given } = await request(url, { headers, timeout: 20_000 });
    return { status, json: await read(body), etag: hdr(given, 'etag') ?? '' };
  },
  load: () => readJson(dataFile(FILE)),
  save(held) {
    try {
      writeAtomic(dataFile(FILE), JSON.stringify(held));
    } catch {
      // What is in memory holds for this run.
    }
  },
});

async function read(body: Buffer): Promise<unknown> {
  try {
    return JSON.parse((await unzip(body)).toString('utf8'));
  } catch {
    return null;
  }
}

/** Fetches the charts that the listener opens first: those of their country and language. */
async function prefetch() {
  const { chartCountry, chartLang, lang } = settings();
  const country = chartCountry || localCountry().toLowerCase();
  const language = (chartLang || lang).split('-')[0]!;
  if (country) await charts.chart('daily', 'country', country);
  if (language) await charts.chart('daily', 'language', language);
  if (!snapCache?.charts?.global?.length) await charts.chart('daily', 'global', '');
}

onSnapshotChecked(prefetch);

handle('chartsIndex', async () => {
  const found = await charts.index();
  return 'error' in found ? { ok: false } : { ok: true, list: found.lines.map(({ key: _, ...line }) => line) };
});

handle('chartsGet', async (period, kind, scope) => {
  const found = await charts.chart(String(period), String(kind), String(scope ?? ''));
  return 'error' in found ? { ok: false, error: found.error } : { ok: true, ...found };
});
