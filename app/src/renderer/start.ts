// The first script of the page: asks for the settings, which the program finds in `SETTINGS`, and loads the texts of the
// listener's language beside the English ones, which the program finds in `I18N`.
import type { Bridge } from '../bridge/table.ts';

const settings = (globalThis as unknown as { tvr: Bridge }).tvr.settingsSync();
globalThis.SETTINGS = settings;
globalThis.I18N = {};
// Only a script that stands in the document runs in its place: after this one, and before the program.
if (settings.lang !== 'en') document.write(`<script defer src="texts/${settings.lang}.js"></script>`);
