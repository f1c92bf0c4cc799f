import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { requireWorkspacePresent } from '@velto/shared/utils/disk/workspace-presence';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

export type Register = (server: RpcServer, deps: HandlerDeps) => void;
type AnyHandler = (context: unknown, ...args: unknown[]) => unknown;

/** Stopping, and seeing what runs, go on without the folder. A change would be lost, and a list would read as empty. */
const NEEDS_NO_FOLDER = /:(?:validate|getActive|stop|cancel|pause)/;

/** For a group that keeps its things in the workspace's folder, and is given the workspace's id first. */
export const needingFolder =
  (register: Register): Register =>
  (server, deps) =>
    register(
      {
        push: server.push.bind(server),
        invokeClient: (...args) => server.invokeClient(...args),
        hasClientCapability: (...args) => server.hasClientCapability(...args),
        findClientsWithCapability: (...args) => server.findClientsWithCapability(...args),
        updateClientWorkspace: (...args) => server.updateClientWorkspace(...args),
        handle(channel, handler) {
          const gated: AnyHandler = (context, ...args) => {
            const workspace = typeof args[0] === 'string' && getWorkspaceByNameOrId(args[0]);
            if (workspace) requireWorkspacePresent(workspace.rootPath);
            return (handler as AnyHandler)(context, ...args);
          };
          server.handle(channel, NEEDS_NO_FOLDER.test(channel) ? handler : (gated as typeof handler));
        },
      },
      deps,
    );
