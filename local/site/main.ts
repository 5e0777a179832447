// `npm run site -- --port N --data DIR`: the artist site alone, in the foreground. What it asks of the outside world
// is answered by doubles, unless its settings name an address on this computer.
import { parseArgs } from 'node:util';
import { startCloudflare } from '../cloudflare/index.ts';
import { doubles } from '../doubles.ts';
import { startService } from '../service/index.ts';
import { startSite } from './index.ts';

const SETTING = /^(TVR_(?!DIST$|BUILD$)[A-Z0-9_]+|SITE_URL|SKIN_INDEX_URL)$/;

const { values } = parseArgs({ options: { port: { type: 'string', default: '0' }, data: { type: 'string' } } });
const [service, cloudflare] = await Promise.all([startService(), startCloudflare()]);
const site = await startSite({
  port: Number(values.port),
  data: values.data,
  env: Object.fromEntries(Object.entries(process.env).filter(([name]) => SETTING.test(name))),
  lead: doubles({ service: service.url, cloudflare: cloudflare.url }).lead,
  log: (line) => console.error(line),
  everyMinute: true,
});
console.log(`The artist site answers at ${site.url}`);
