import { z } from 'zod';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { listViews, saveViews } from '@velto/shared/views/storage';
import type { ViewConfig } from '@velto/shared/views/types';
import type { RpcServer } from '../transport/types.ts';
import { pushLabelsChanged } from './labels.ts';
import { getWorkspaceOrThrow } from '../domain/index.ts';

export const HANDLED_CHANNELS = [C.views.LIST, C.views.SAVE] as const;

/** Views that were once smart labels have fields of their own and may lack some of ours. */
const Views = z.array(z.looseObject({ id: z.string() }));

export function registerViewsHandlers(server: RpcServer): void {
  server.handle(C.views.LIST, (_context, workspaceId) => listViews(getWorkspaceOrThrow(workspaceId).rootPath));

  server.handle(C.views.SAVE, (_context, workspaceId, views: unknown) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    saveViews(workspace.rootPath, Views.parse(views) as unknown as ViewConfig[]);
    // Windows load their views together with the labels.
    pushLabelsChanged(server, workspace.id);
  });
}
