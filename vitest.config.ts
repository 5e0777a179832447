import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['app/**/*.test.ts', 'shell/**/*.test.ts', 'local/**/*.test.ts', 'test/**/*.test.ts'],
    globalSetup: ['scripts/test-setup.mjs'],
    // Each start of an artist site would hand all these certificates to its runtime, which needs none here.
    env: { NODE_EXTRA_CA_CERTS: '' },
    // Only for what hangs: tests run side by side, and a browser may get little of the machine.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    // Many tests wait for a browser or for music, so there is one for every processor. Each takes up to a gigabyte.
    maxWorkers: Math.min(8, availableParallelism()),
    maxConcurrency: 3,
  },
});
