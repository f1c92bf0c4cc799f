import { registerTransferHandlers } from '../transport/transfer.ts';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps, ServerHandlerContext } from './deps.ts';
import { registerLlmConnectionsHandlers } from './llm-connections.ts';
import { registerOnboardingHandlers } from './onboarding.ts';
import { registerCatalogHandlers } from './catalog.ts';
import { registerFilesHandlers } from './files/index.ts';
import { registerLabelsHandlers } from './labels.ts';
import { registerServerHandlers } from './server.ts';
import { registerSessionsHandlers } from './sessions/index.ts';
import { registerSettingsHandlers } from './settings/index.ts';
import { registerStatusesHandlers } from './statuses.ts';
import { registerSystemCoreHandlers } from './system/index.ts';
import { registerViewsHandlers } from './views.ts';
import { registerWorkspaceCoreHandlers } from './workspaces/index.ts';

export type { HandlerDeps, ServerHandlerContext } from './deps.ts';

type Register = (server: RpcServer, deps: HandlerDeps) => void;

/** The groups that every server offers, in the order in which clients are told of their channels. */
const CORE_GROUPS: readonly Register[] = [
  registerLlmConnectionsHandlers,
  registerOnboardingHandlers,
  registerLabelsHandlers,
  registerSessionsHandlers,
  registerFilesHandlers,
  registerSettingsHandlers,
  registerCatalogHandlers,
  registerTransferHandlers,
  registerWorkspaceCoreHandlers,
  registerStatusesHandlers,
  registerSystemCoreHandlers,
  registerViewsHandlers,
];

export function registerCoreRpcHandlers(server: RpcServer, deps: HandlerDeps, context?: ServerHandlerContext): void {
  for (const register of CORE_GROUPS) register(server, deps);
  if (context) registerServerHandlers(server, deps, context);
}
