// The platform's bindings, and the settings made at deployment.
import { SERVICE_ORIGIN } from '../../../common/service.ts';
import { version } from '../../package.json';

/** The bucket as the site uses it: the binding itself, or one site's view of it where a deployment hosts several. */
export type Bucket = Pick<
  R2Bucket,
  'head' | 'get' | 'put' | 'delete' | 'list' | 'createMultipartUpload' | 'resumeMultipartUpload'
> & {
  /** The site that a view belongs to; absent on the binding itself. */
  readonly site?: string;
};

export interface Env {
  BUCKET: Bucket;
  ASSETS: Fetcher;
  TVR_STATS?: AnalyticsEngineDataset;
  TVR_STATS_TEE?: string;
  TVR_STAT_HOST?: string;
  TVR_MULTI?: string;
  TVR_INSTALL?: string;
  TVR_API_BASE?: string;
  TVR_CF_API_BASE?: string;
  TVR_ADMIN_TOKEN?: string;
  TVR_SITE_ID?: string;
  TVR_SITE_SECRET?: string;
  TVR_SITE_NAME?: string;
  TVR_SLOT_SEED?: string;
  TVR_CRON_STEP?: string;
  TVR_GAMES_URL?: string;
  TVR_GAMES_RANK?: string;
  TVR_GAMES_RANK_RT?: string;
  TVR_DEV_OLD_HOST?: string;
  TVR_GB_BASE?: string;
  TVR_GB_CLOSED_SEC?: string;
  TVR_GB_EDIT_SEC?: string;
  SITE_URL?: string;
  SKIN_INDEX_URL?: string;
}

export const APP_VERSION = version || '0.0.0';

/** Whether the deployment hosts several sites. */
export function isMulti(env: Env): boolean {
  return String(env.TVR_MULTI) === '1';
}

/** Where the service answers the site's calls. */
export function apiBase(env: Env): string {
  return (env.TVR_API_BASE || `${SERVICE_ORIGIN}/api/v1`).replace(/\/+$/, '');
}
