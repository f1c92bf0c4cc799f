/*
 * Serves the catalog over RPC, either as it is at hand or after a refresh, which is logged with
 * its source and version.
 */
import { getCatalog, getResolvedSource, refreshCatalog } from '@velto/shared/catalog/service';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';

export const HANDLED_CHANNELS = [C.catalog.GET, C.catalog.REFRESH] as const;

export function registerCatalogHandlers(server: RpcServer, { platform }: Pick<HandlerDeps, 'platform'>): void {
  server.handle(C.catalog.GET, () => getCatalog());

  server.handle(C.catalog.REFRESH, async () => {
    const catalog = await refreshCatalog();
    // Logged after the refresh has finished, so that source and version belong to the catalog that
    // is returned.
    platform.logger.info(`CATALOG_REFRESH: resolved from ${getResolvedSource()} (version ${catalog.version})`);
    return catalog;
  });
}
