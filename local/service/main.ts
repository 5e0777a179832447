// `npm run service -- --port N --data DIR`: the service alone, with the demo catalog.
import { parseArgs } from 'node:util';
import { demoCatalog } from './demo.ts';
import { PortInUse, startService } from './index.ts';

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '0' },
    data: { type: 'string' },
    /** How many songs the demo catalog has, and where its recordings lie. */
    tracks: { type: 'string', default: '900' },
    audio: { type: 'string' },
    /** Where `scripts/pack-site.mjs` puts its packages. */
    packages: { type: 'string' },
  },
});

try {
  const service = await startService({
    port: Number(values.port),
    data: values.data,
    audioDir: values.audio,
    packages: values.packages,
    catalog: (home) => demoCatalog(home, Number(values.tracks), values.audio),
  });
  console.log(`The service answers at ${service.url}`);
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => service.close().then(() => process.exit()));
} catch (error) {
  console.error(error instanceof PortInUse ? `${error.message} Another one: --port N` : error);
  process.exitCode = 1;
}
