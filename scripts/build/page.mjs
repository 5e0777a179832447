// The player page: its document with the icons put in, its styles and font, the text tables and the program.
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { build } from 'esbuild';

/** The styles in their order; the features' own stand before the last one, which is for other window sizes. */
const STYLES = ['tokens.css', 'controls.css', 'window.css', 'songs.css', 'surfaces.css'];
const LAST_STYLE = 'room.css';

/** Drawings that no icon set has. */
const OWN = {
  logo: '<symbol id="logo" viewBox="0 0 24 24"><path d="M3 4v5M7.5 4v9M12 4v18M16.5 4v9M21 4v5" fill="none" stroke="currentColor" stroke-width="3"/></symbol>',
  udio: '<path d="M4 3h4v10a4 4 0 0 0 8 0V3h4v10a8 8 0 0 1-16 0z"/>',
};

/** The font comes in pieces, of which the page takes those that it has letters for. They are files of the program, so no
 * text needs to be drawn in another font first. */
const waitForFont = {
  name: 'wait for font',
  setup({ onLoad }) {
    onLoad({ filter: /dynamic-subset\.css$/ }, ({ path }) => ({
      contents: readFileSync(path, 'utf8').replaceAll('font-display: swap', 'font-display: block'),
      loader: 'css',
    }));
  },
};

export default async function page({ root, dist }) {
  const from = join(root, 'app/src/renderer');
  const to = join(dist, 'src/renderer');
  mkdirSync(to, { recursive: true });

  const document = readFileSync(join(from, 'index.html'), 'utf8');
  const icons = JSON.parse(readFileSync(join(from, 'icons.json'), 'utf8'));
  writeFileSync(
    join(to, 'index.html'),
    document.replace('{icons}', () => sprite(icons, join(root, 'node_modules'))),
  );
  texts(join(from, 'texts'), join(to, 'texts'));

  const css = join(from, 'css');
  const own = readdirSync(css).filter((name) => name.endsWith('.css') && ![...STYLES, LAST_STYLE].includes(name));
  await Promise.all([
    build({
      entryPoints: ['start.ts', 'app.ts', 'reader.ts'].map((name) => join(from, name)),
      outdir: to,
      bundle: true,
      platform: 'browser',
      target: 'chrome130',
      format: 'iife',
      sourcemap: 'linked',
      logLevel: 'warning',
    }),
    build({
      stdin: {
        contents: [...STYLES, ...own, LAST_STYLE].map((name) => `@import "./${name}";`).join('\n'),
        resolveDir: css,
        loader: 'css',
      },
      outfile: join(to, 'page.css'),
      bundle: true,
      target: 'chrome130',
      loader: { '.woff2': 'file' },
      assetNames: '[name]',
      plugins: [waitForFont],
      logLevel: 'warning',
    }),
  ]);
}

/** All icons as symbols of one hidden drawing, which stands in the document itself. */
function sprite(icons, packages) {
  const lines = join(packages, 'lucide-static/icons');
  const brands = join(packages, 'simple-icons/icons');
  const symbols = Object.entries(icons).map(([id, drawing]) => {
    const [first, second] = drawing.split(' ');
    if (first === 'brand' || first === 'own') {
      const inner =
        first === 'own' ? OWN[second] : inside(join(brands, `${second}.svg`)).replace(/<title>.*?<\/title>/, '');
      return `<symbol id="${id}" viewBox="0 0 24 24" fill="currentColor">${inner}</symbol>`;
    }
    const fill = second === 'filled' ? 'currentColor' : 'none';
    const stroke = 'stroke="currentColor" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round"';
    return `<symbol id="${id}" viewBox="0 0 24 24" fill="${fill}" ${stroke}>${inside(join(lines, `${first}.svg`))}</symbol>`;
  });
  return `<svg display="none">${OWN.logo}${symbols.join('')}</svg>`;
}

function inside(file) {
  if (!existsSync(file)) throw new Error(`There is no icon ${basename(file)}.`);
  return readFileSync(file, 'utf8')
    .replace(/^[\s\S]*?<svg[\s\S]*?>|<\/svg>\s*$/g, '')
    .replace(/\s*\n\s*/g, '');
}

/** A script per language, so that the page loads no other. The games have texts of their own, which go before the others. */
function texts(from, to) {
  mkdirSync(to, { recursive: true });
  for (const name of readdirSync(from).filter((file) => file.endsWith('.json'))) {
    const [own, games] = [from, join(from, 'games')].map((folder) =>
      JSON.parse(readFileSync(join(folder, name), 'utf8')),
    );
    const code = basename(name, '.json');
    writeFileSync(join(to, `${code}.js`), `I18N[${JSON.stringify(code)}] = ${JSON.stringify({ ...own, ...games })};\n`);
  }
}
