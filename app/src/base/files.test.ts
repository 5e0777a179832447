/*
 * Makes the final rename of `writeAtomic` fail and checks that the error reaches the caller while
 * the temporary file shrinks to nothing.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

vi.mock('electron', () => ({}));

test('a write that fails keeps no room on the disk', async () => {
  const { writeAtomic } = await import('./files.ts');
  const folder = mkdtempSync(join(tmpdir(), 'tvr-files-'));
  const file = join(folder, 'catalog.json');
  // Nothing can take this one's place.
  mkdirSync(join(file, 'full'), { recursive: true });
  expect(() => writeAtomic(file, 'x'.repeat(1000))).toThrow();
  // Zero, not 1000: the bytes were written before the rename failed.
  expect(statSync(`${file}.tmp`).size).toBe(0);
  rmSync(folder, { recursive: true });
});
