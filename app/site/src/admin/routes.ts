// All that the signed-in artist can ask for: one line for each table of routes. They have no order, so no two routes may
// fit the same request.

export { messageRoutes } from '../guestbook/posts.ts';
export { domainRoutes } from '../service/domain.ts';
export { albumRoutes } from './albums.ts';
export { accountChanges } from './auth.ts';
export { bulkRoutes } from './bulk.ts';
export { mediaRoutes } from './media.ts';
export { promptRoutes } from './prompts.ts';
export { commitRoutes } from './service.ts';
export { settingsRoutes } from './settings.ts';
export { stateRoutes } from './state.ts';
export { trackRoutes } from './tracks.ts';
export { usageRoutes } from './usage.ts';
