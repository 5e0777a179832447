// The artist site, exactly as the player uploads it: the Worker as one module, and the public folder. There the
// scripts of `_app` are built one by one; what they consist of lies in folders below.
import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { build } from 'esbuild';
import { bundle } from './bundle.mjs';
import { brandSymbol, lineSymbol } from './icons.mjs';
import { packedNames } from './names.mjs';

/** Folders of texts, a file per language, and what a page registers them with. */
const PACKS = { lang: 'TVR.addLang', 'lang-admin': 'TVR.addLang', 'lang-help': 'TVRHelp.add' };
/** Lists that the site's pages read, and that the player has in common with them. */
const LISTS = {
  'socials.json': 'networks.json',
  'song-langs.json': 'songlangs.json',
  'title-codes.json': 'title-codes.json',
};
/** Turns WAV files into MP3 in the artist's browser. */
const ENCODER = 'wasm-media-encoders/wasm/mp3.wasm';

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
  tip: 'lightbulb',
  image: 'image',
  warn: 'triangle-alert',
  'arrow-up': 'arrow-up',
  'arrow-down': 'arrow-down',
  globe: 'globe',
  lock: 'lock',
  camera: 'camera',
  upload: 'upload',
  download: 'download',
  prompt: 'sparkles',
  trash: 'trash-2',
  grip: 'grip-vertical',
  game: 'gamepad-2',
};
/** Stands in the Worker's source where its build is named. */
const BUILD = '__TVR_BUILD__';
const FONT = 'pretendard-1.3.9';

export default async function site({ root, dist }) {
  const from = join(root, 'app/site');
  const to = join(dist, 'site');
  await Promise.all([worker(from, to), publicFolder(root, join(to, 'public'))]);
  sprites(root, join(to, 'public/_app'));
  font(root, join(to, 'public/_app/fonts', FONT));
  bundle(root, to);
}

/**
 * The Worker knows its own build by a hash of its program and of the built-in skins. Pages that artists' sites have
 * stored under another one are drawn anew.
 */
export async function worker(from, to, skins = join(from, 'public/_skins')) {
  const { outputFiles } = await build({
    entryPoints: [join(from, 'src/index.ts')],
    write: false,
    bundle: true,
    platform: 'neutral',
    mainFields: ['module', 'main'],
    target: 'es2023',
    format: 'esm',
    plugins: [packedNames],
    logLevel: 'warning',
  });
  const program = outputFiles[0].text;
  const hash = createHash('sha256').update(program);
  for (const name of readdirSync(skins, { recursive: true }).sort()) {
    const file = join(skins, name);
    if (statSync(file).isFile()) hash.update(name).update(readFileSync(file));
  }
  mkdirSync(to, { recursive: true });
  writeFileSync(join(to, 'worker.js'), program.replaceAll(BUILD, hash.digest('hex').slice(0, 12)));
}

async function publicFolder(root, to) {
  const from = join(root, 'app/site/public');
  for (const name of readdirSync(from, { recursive: true })) {
    const isBuilt = /\.ts$|^_app\/admin\//.test(name) || PACKS[basename(dirname(name))];
    if (!isBuilt && statSync(join(from, name)).isFile()) cpSync(join(from, name), join(to, name));
  }
  const app = join(from, '_app');
  for (const [name, file] of Object.entries(LISTS)) cpSync(join(root, 'app/common', file), join(to, '_app', name));
  cpSync(join(root, 'node_modules', ENCODER), join(to, '_app/mp3enc/mp3.wasm'));
  await build({
    entryPoints: readdirSync(app)
      .filter((name) => name.endsWith('.ts') && !name.endsWith('.test.ts'))
      .map((name) => join(app, name)),
    outdir: join(to, '_app'),
    bundle: true,
    minify: true,
    platform: 'browser',
    target: 'es2022',
    format: 'iife',
    define: { LANGUAGE_PACKS: JSON.stringify(languagePacks(app, join(to, '_app'))) },
    logLevel: 'warning',
  });
}

/** Writes every table of texts as the script that registers it, and gives the languages that there are. */
function languagePacks(from, to) {
  const languages = {};
  for (const [folder, register] of Object.entries(PACKS)) {
    const files = existsSync(join(from, folder)) ? readdirSync(join(from, folder)) : [];
    languages[folder] = files.map((name) => basename(name, '.json'));
    for (const code of languages[folder]) {
      // The English texts of the visitor page are part of its script.
      if (folder === 'lang' && code === 'en') continue;
      mkdirSync(join(to, folder), { recursive: true });
      const table = JSON.parse(readFileSync(join(from, folder, `${code}.json`), 'utf8'));
      writeFileSync(
        join(to, folder, `${code}.js`),
        `${register}(${JSON.stringify(code)}, ${JSON.stringify(table, null, 1)});\n`,
      );
    }
  }
  return languages;
}

function sprites(root, to) {
  const icons = Object.entries(ICONS).map(([id, drawing]) => {
    const [name, filled] = drawing.split(' ');
    return lineSymbol(root, id, name, filled === 'filled');
  });
  const { socials } = JSON.parse(readFileSync(join(root, 'app/common/networks.json'), 'utf8'));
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
