// The artist site, exactly as the player uploads it: the Worker as one module, and the public folder. There the
// scripts of `_app` and `admin` are built one by one; what they share lies in folders below.
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';
import { brandSymbol, lineSymbol } from './icons.mjs';

const SCRIPTS = ['_app', 'admin'];

/** The interface's icons: name in the sprite, name in the icon set. */
const ICONS = {
  music: 'music-2',
  album: 'disc-3',
  link: 'link',
  play: 'play filled',
  pause: 'pause filled',
  prev: 'skip-back filled',
  next: 'skip-forward filled',
  'next-up': 'list-end',
  shuffle: 'shuffle',
  repeat: 'repeat',
  lyrics: 'mic-vocal',
  chat: 'message-circle',
  plus: 'plus',
  minus: 'minus',
  more: 'ellipsis',
  heart: 'heart',
  'heart-fill': 'heart filled',
  vol: 'volume-2',
  mute: 'volume-x',
  down: 'chevron-down',
  search: 'search',
  close: 'x',
  rotate: 'rotate-cw',
};
const FONT = 'pretendard-1.3.9';

export default async function site({ root, dist }) {
  const from = join(root, 'app/site');
  const to = join(dist, 'site');
  await Promise.all([worker(from, to), publicFolder(join(from, 'public'), join(to, 'public'))]);
  sprites(root, join(to, 'public/_app'));
  font(root, join(to, 'public/_app/fonts', FONT));
}

async function worker(from, to) {
  await build({
    entryPoints: [join(from, 'src/index.ts')],
    outfile: join(to, 'src/index.js'),
    bundle: true,
    platform: 'neutral',
    mainFields: ['module', 'main'],
    target: 'es2023',
    format: 'esm',
    logLevel: 'warning',
  });
}

async function publicFolder(from, to) {
  mkdirSync(to, { recursive: true });
  // A folder with the name of a script holds what is built into that script.
  cpSync(from, to, { recursive: true, filter: (file) => !file.endsWith('.ts') && !existsSync(`${file}.ts`) });
  const scripts = SCRIPTS.filter((folder) => existsSync(join(from, folder))).flatMap((folder) =>
    readdirSync(join(from, folder))
      .filter((name) => name.endsWith('.ts') && !/\.(d|test)\.ts$/.test(name))
      .map((name) => ({ in: join(from, folder, name), out: `${folder}/${basename(name, '.ts')}` })),
  );
  if (scripts.length === 0) return;
  await build({
    entryPoints: scripts,
    outdir: to,
    bundle: true,
    platform: 'browser',
    target: 'es2022',
    format: 'iife',
    logLevel: 'warning',
  });
}

function sprites(root, to) {
  const icons = Object.entries(ICONS).map(([id, drawing]) => {
    const [name, filled] = drawing.split(' ');
    return lineSymbol(root, id, name, filled === 'filled');
  });
  const { socials } = JSON.parse(readFileSync(join(root, 'app/site/public/_app/socials.json'), 'utf8'));
  const brands = [...new Set(socials.map((one) => one.icon))].filter((icon) => icon !== 'link');
  const networks = [...brands.map((icon) => brandSymbol(root, icon, icon)), lineSymbol(root, 'link', 'link')];
  for (const [name, symbols] of Object.entries({ icons, socials: networks })) {
    writeFileSync(join(to, `${name}.svg`), `<svg xmlns="http://www.w3.org/2000/svg">${symbols.join('')}</svg>`);
  }
}

/** The font in small files by character range, so that a visitor loads only what the page shows. */
function font(root, to) {
  const from = join(root, 'node_modules/pretendard/dist/web/variable');
  mkdirSync(to, { recursive: true });
  cpSync(join(from, 'pretendardvariable-dynamic-subset.css'), join(to, 'pretendard.css'));
  cpSync(join(from, 'woff2-dynamic-subset'), join(to, 'woff2-dynamic-subset'), { recursive: true });
}
