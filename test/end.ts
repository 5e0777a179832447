// After each file of tests: the next one finds the process as this one did, and no page goes on working.
import { afterAll, vi } from 'vitest';
import { leaveTabs } from '../local/tabs.ts';

afterAll(async () => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await leaveTabs();
});
