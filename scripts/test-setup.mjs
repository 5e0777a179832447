// Once before the tests: builds, so that tests can start the real programs from `dist` (TVR_BUILD names the targets to build
// where not all are wanted), and gives them a folder for everything that they put down, which goes with them.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from './build.mjs';

export default async function setUpTests() {
  const folder = mkdtempSync(join(tmpdir(), 'tests-'));
  process.env.TMPDIR = folder;
  await build(process.env.TVR_BUILD?.split(',').filter(Boolean));
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
}
