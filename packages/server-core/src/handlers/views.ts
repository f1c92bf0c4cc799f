import { z } from 'zod';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { listViews, saveViews } from '@velto/shared/views/storage';
import type { ViewConfig } from '@velto/shared/views/types';
import type { RequestContext, RpcServer } from '../transport/types.ts';
import { pushLabelsChanged } from './labels.ts';
import { getWorkspaceOrThrow } from '../domain/index.ts';

export const HANDLED_CHANNELS = [C.views.LIST, C.views.SAVE] as const;

/** Views that were once smart labels have fields of their own and may lack some of ours. */
const Views = z.array(z.looseObject({ id: z.string() }));

const MOST_WINDOWS = 100;

/** The lists that windows were given: each sends back a whole one, and others may have changed theirs meanwhile. */
class GivenViews {
  readonly #lists = new Map<string, ViewConfig[]>();

  note({ clientId }: RequestContext, workspaceId: string, views: ViewConfig[]): ViewConfig[] {
    const key = `${clientId} ${workspaceId}`;
    this.#lists.delete(key);
    this.#lists.set(key, views);
    if (this.#lists.size > MOST_WINDOWS) this.#lists.delete(this.#lists.keys().next().value!);
    return views;
  }

  get = ({ clientId }: RequestContext, workspaceId: string) => this.#lists.get(`${clientId} ${workspaceId}`);
}

export function registerViewsHandlers(server: RpcServer): void {
  const given = new GivenViews();
  server.handle(C.views.LIST, (context, workspaceId) =>
    given.note(context, workspaceId, listViews(getWorkspaceOrThrow(workspaceId).rootPath)),
  );

  server.handle(C.views.SAVE, (context, workspaceId, sent: unknown) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const views = Views.parse(sent) as unknown as ViewConfig[];
    saveViews(workspace.rootPath, views, given.get(context, workspaceId));
    given.note(context, workspaceId, views);
    // Windows load their views together with the labels.
    pushLabelsChanged(server, workspace.id);
  });
}
