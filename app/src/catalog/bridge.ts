// What the page asks and hears about the catalog.
import { type Answer, event, request } from '../bridge/kinds.ts';

/** The whole catalog, a `Snapshot`, as the JSON text in its file. As a record it would take many times longer to cross. */
export type CatalogFile = Uint8Array;

export const CATALOG = {
  snapshot: request<() => { data: CatalogFile; fresh: boolean } | { data: null; error: string }>(),
  refresh: request<() => Answer<{ changed: boolean; data: CatalogFile }>>(),
  onSnapshot: event<CatalogFile>(),
};
