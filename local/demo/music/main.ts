// Renders the demo music: `node music.mjs FOLDER [piece]`. Every piece gets a child of its own, as many at once as the
// machine has cores, and ends up as an MP3 file beside `pieces.json`, which tells what there is. What is already in
// the folder stays as it is.

import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { mp3 } from '../../mp3.ts';
import { pieces, render } from './index.ts';

const RATE = 44_100;
const here = process.argv[1]!;

const [folder, id] = process.argv.slice(2);
if (!folder) throw new Error('Which folder shall the music go to?');
mkdirSync(folder, { recursive: true });
if (id) encode(id, join(folder, `${id}.mp3`));
else await renderAll(folder);

/** One line a finished piece on the standard output: how many are done, of how many. */
async function renderAll(into: string) {
  const made = createHash('sha256').update(readFileSync(here)).digest('hex');
  const mark = join(into, 'made-by');
  const current = existsSync(mark) && readFileSync(mark, 'utf8') === made;
  const missing = pieces.filter((piece) => !current || !existsSync(join(into, `${piece.id}.mp3`)));
  missing.sort((a, b) => b.seconds - a.seconds);
  let done = 0;
  const waiting = missing.map((piece) => piece.id);
  const work = async () => {
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      await inChild(into, next);
      console.log(`${++done}/${missing.length}`);
    }
  };
  await Promise.all(Array.from({ length: Math.min(availableParallelism(), missing.length) }, work));
  writeFileSync(join(into, 'pieces.json'), JSON.stringify(pieces, null, 2));
  writeFileSync(mark, made);
}

function inChild(into: string, piece: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [here, into, piece], { stdio: ['ignore', 'ignore', 'inherit'] });
    child.on('error', reject);
    child.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`${piece} could not be rendered`))));
  });
}

function encode(piece: string, file: string) {
  const { left, right } = render(piece, RATE);
  writeFileSync(`${file}.part`, mp3([left, right], RATE, 160));
  renameSync(`${file}.part`, file);
}
