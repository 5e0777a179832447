// What the page asks about the member's playlists on the service.
import { type Answer, request } from '../bridge/kinds.ts';

export type PlaylistStep = 'list' | 'create' | 'set' | 'public' | 'private' | 'delete';

export type PlaylistArgs = {
  /** The playlist's number on the service. */
  sid?: number;
  title?: string;
  /** Songs of any kind; those of the catalog are sent. */
  ids?: readonly (number | string)[];
  /** Empty for "as the service thinks". Without it the language stays. */
  pl_lang?: string;
};

export const PLAYLISTS = {
  pl: request<(step: PlaylistStep, args?: PlaylistArgs) => Answer<Record<string, unknown>>>(),
};
