// The first script of the page: loads the texts of the listener's language, with English behind them, and then the
// program, which finds them in `I18N`.
import type { Bridge } from '../bridge/table.ts';

const { lang } = (globalThis as unknown as { tvr: Bridge }).tvr.settingsSync();
globalThis.I18N = {};
for (const name of new Set(['texts/en.js', `texts/${lang}.js`, 'app.js'])) {
  const script = document.createElement('script');
  script.src = name;
  // They run in this order, whichever is there first.
  script.async = false;
  document.head.append(script);
}
