// What the page knows of the member's sites and their versions.
import type { UpdateState, VersionRow } from '../../sitemake/bridge.ts';

export const SU = {
  st: null as UpdateState | null,
  /** An update runs, and its latest step. */
  run: false,
  step: '',
  /** The question at the start was asked; the state was loaded for the list of channels. */
  asked: false,
  tried: false,
};

/** The versions as the settings show them, and when they were asked for. */
export const CHV = { r: null as { latest: string | null; list: VersionRow[] } | null, at: 0, busy: false };
