// The list of famous names goes into the site's program in the packed form that the site looks names up in, since
// making that form takes longer than a request may.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { transformSync } from 'esbuild';

export const packedNames = {
  name: 'packed names',
  setup({ onLoad }) {
    onLoad({ filter: /famous-names\.txt$/ }, async ({ path }) => {
      const rules = join(path, '../nametable.ts');
      const { code } = transformSync(readFileSync(rules, 'utf8'), { loader: 'ts' });
      const { pack } = await import(`data:text/javascript,${encodeURIComponent(code)}`);
      return { contents: JSON.stringify(pack(readFileSync(path, 'utf8'))), loader: 'json', watchFiles: [rules] };
    });
  },
};
