import { availableParallelism } from 'node:os';
import { configDefaults, defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification, type TestUserConfig } from 'vitest/node';

/** These replace modules and settings, as most tests of the main process do, so each file has a process of its own. */
const APART = ['app/src/!(renderer)/**/*.test.ts', 'app/src/renderer/frame/text.test.ts'];

/** The long ones first, and last those that take over the process of another one. */
class Order extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    const shares = ({ project }: TestSpecification) => Number(project.name === 'together');
    return sorted.sort((a, b) => shares(a) - shares(b));
  }
}

const common: TestUserConfig = {
  // Each start of an artist site would hand all these certificates to its runtime, which needs none here.
  env: { NODE_EXTRA_CA_CERTS: '' },
  // Only for what hangs: tests run side by side, and a browser may get little of the machine.
  testTimeout: 180_000,
  hookTimeout: 180_000,
  expect: { poll: { timeout: 60_000 } },
  maxConcurrency: 3,
};

export default defineConfig({
  test: {
    globalSetup: ['scripts/test-setup.mjs'],
    sequence: { sequencer: Order },
    // Many tests wait for a browser or for music, so there is one for every processor. Each takes up to a gigabyte.
    maxWorkers: Math.min(8, availableParallelism()),
    projects: [
      {
        test: {
          ...common,
          name: 'together',
          include: ['app/**/*.test.ts', 'shell/**/*.test.ts', 'local/**/*.test.ts', 'test/**/*.test.ts'],
          exclude: [...configDefaults.exclude, ...APART],
          isolate: false,
          setupFiles: ['test/end.ts'],
        },
      },
      { test: { ...common, name: 'apart', include: APART } },
    ],
  },
});
