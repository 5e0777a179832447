// `npm test`: types, lint and all tests. Further arguments go to vitest.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

setUp();

/**
 * npm puts the tools' commands in this folder. On Windows they are script wrappers there, which is
 * why run starts them through a shell on that platform.
 */
const bin = (name) => join(root, 'node_modules/.bin', name);
const PROJECTS = [
  'tsconfig.json',
  'tsconfig.page.json',
  'tsconfig.page-tests.json',
  'tsconfig.site.json',
  'tsconfig.shell.json',
  'tsconfig.music.json',
];

/**
 * run settles with a number and never rejects, so one failing check neither cuts the others short
 * nor keeps the tests from running.
 */
const checks = await Promise.all([
  ...PROJECTS.map((project) => run(bin('tsc'), ['-p', project])),
  run(bin('biome'), ['check', '--max-diagnostics=50']),
]);
const tests = await run(bin('vitest'), ['run', ...process.argv.slice(2)]);
process.exitCode = [...checks, tests].every((code) => code === 0) ? 0 : 1;

/**
 * Turns a command's end into a number: its exit code, or 1 when a signal ended it (code is then
 * null) or it could not be started.
 */
function run(command, args) {
  return new Promise((resolve) => {
    const child = spawn(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
    child.on('error', (error) => {
      console.error(`${command}: ${error.message}`);
      resolve(1);
    });
    child.on('exit', (code) => resolve(code ?? 1));
  });
}
