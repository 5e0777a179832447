// `TVR.admin`: what scripts that are loaded later share with this one. A section adds what is its own, as in
// `TVR.admin.loadUsage = loadUsage`.
import { esc } from '../../../../common/html.ts';
import { fmtBytes, fmtClock, fmtNum } from '../shared/formats.ts';
import { api, reload } from './api.ts';
import { GV, isNbl, isPhp, tp } from './fixed.ts';
import { drawTabs, render } from './frame.ts';
import { artistName, gName, mainOptions } from './lists.ts';
import { fail, toast } from './notices.ts';
import { S } from './state.ts';

const admin = {
  GV,
  S,
  api,
  render,
  reload,
  esc,
  gName,
  mainOptions: (selected?: string) => mainOptions(selected).text,
  toast,
  fail,
  fmtNum,
  fmtBytes,
  fmtClock,
  isPhp,
  isNbl,
  tp,
  artistName,
  drawTabs,
};

type Sections = {
  /** The card of the AdSense settings as markup. */
  adsCard?: () => string;
  loadUsage?: (fresh?: boolean) => Promise<unknown>;
  loadPlays?: () => Promise<unknown>;
};

declare global {
  interface TvrGlobal {
    admin: typeof admin & Sections;
  }
}

TVR.admin = admin;
