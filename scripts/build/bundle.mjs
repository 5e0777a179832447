// Makes the built site a bundle, which the player uploads and packages carry: a file says where on an artist's
// Cloudflare account everything belongs.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const SITE = {
  main_module: 'worker.js',
  compatibility_date: '2026-04-01',
  compatibility_flags: [],
  multi: {
    script: 'tvr-sites',
    bucket: 'tvr-sites',
    vars: { TVR_MULTI: '1', TVR_INSTALL: 'pc' },
    crons: ['* * * * *'],
  },
};

export function bundle(root, to) {
  const { version } = JSON.parse(readFileSync(join(root, 'app/site/package.json'), 'utf8'));
  writeFileSync(join(to, 'site.json'), JSON.stringify({ version, ...SITE }, null, 2));
}
