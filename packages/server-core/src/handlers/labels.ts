import { z } from 'zod';
import { EntityColorSchema } from '@velto/shared/colors/schema';
import { createLabel, deleteLabel, isValidLabelId, listLabels } from '@velto/shared/labels/store';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { requireWorkspace } from '../domain/workspaces.ts';
import { pushTyped } from '../transport/push-typed.ts';
import type { RpcServer } from '../transport/types.ts';

export const HANDLED_CHANNELS = [C.labels.LIST, C.labels.CREATE, C.labels.DELETE] as const;

/** Absent fields arrive as null. */
const absent = <T extends z.ZodType>(schema: T) => schema.nullish().transform((value) => value ?? undefined);

const CreateInput = z.object({
  name: z.string(),
  color: absent(EntityColorSchema),
  valueType: absent(z.enum(['string', 'number', 'date', 'link'])),
  parentId: absent(z.string()),
});

export function registerLabelsHandlers(server: RpcServer): void {
  server.handle(C.labels.LIST, (_context, workspaceId) => listLabels(requireWorkspace(workspaceId).rootPath));

  server.handle(C.labels.CREATE, (_context, workspaceId, input: unknown) => {
    const workspace = requireWorkspace(workspaceId);
    const label = createLabel(workspace.rootPath, CreateInput.parse(input));
    pushLabelsChanged(server, workspace.id);
    return label;
  });

  server.handle(C.labels.DELETE, (_context, workspaceId, labelId) => {
    const workspace = requireWorkspace(workspaceId);
    const exists = () => isValidLabelId(workspace.rootPath, labelId);
    const existed = exists();
    // The label is gone from the tree even when a session could not be written.
    return deleteLabel(workspace.rootPath, labelId).finally(() => {
      if (existed && !exists()) pushLabelsChanged(server, workspace.id);
    });
  });
}

export function pushLabelsChanged(server: RpcServer, workspaceId: string): void {
  pushTyped(server, C.labels.CHANGED, { to: 'workspace', workspaceId }, workspaceId);
}
