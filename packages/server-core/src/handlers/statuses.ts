import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { reorderStatuses } from '@velto/shared/statuses/operations';
import { listStatuses } from '@velto/shared/statuses/store';
import { requireWorkspace } from '../domain/workspaces.ts';
import type { RpcServer } from '../transport/types.ts';

const C = RPC_CHANNELS.statuses;

export const HANDLED_CHANNELS = [C.LIST, C.REORDER] as const;

const rootOf = (workspaceId: string) => requireWorkspace(workspaceId).rootPath;

/** The windows hear of a change once the workspace's watcher has seen the file. */
export function registerStatusesHandlers(server: RpcServer): void {
  server.handle(C.LIST, (_context, workspaceId) => listStatuses(rootOf(workspaceId)));
  server.handle(C.REORDER, (_context, workspaceId, orderedIds) => reorderStatuses(rootOf(workspaceId), orderedIds));
}
