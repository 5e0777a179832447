// An extra field that the service defines for songs or sites, as the Worker cleans it and the admin screen offers it.
import type { Names } from '../page/pagedata-types.ts';

export type Scope = 'track' | 'site';

export interface Field {
  key: string;
  scope: Scope;
  type: string;
  /** A deprecated field keeps its values, and takes no new ones. */
  status: 'active' | 'deprecated';
  label: Names;
  help: Partial<Names>;
  /** Where the artist's page shows it. */
  display: { track_row: boolean; detail: boolean; filter: boolean; order: number };
  /** Whether this program can handle the type. */
  known: boolean;
  since?: number;
  max_length?: number;
  min?: number;
  max?: number;
  integer?: true;
  options?: { key: string; label: Names }[];
  max_select?: number;
}
