// What the page knows about a newer version of the program.
import type { UpdateInfo } from '../../update/bridge.ts';

export const UPD = {
  /** The last answer. */
  info: null as UpdateInfo | null,
  /** Versions that were offered since the start. */
  asked: new Set<string>(),
  /** The open dialog. */
  el: null as HTMLDialogElement | null,
  /** The check that is due. */
  t: undefined as ReturnType<typeof setTimeout> | undefined,
};
