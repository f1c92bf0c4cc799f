import { registerTransferHandlers } from '../transport/transfer.ts';
import type { RpcServer } from '../transport/types.ts';
import { registerColleaguesHandlers } from './air/colleagues.ts';
import { registerAirHandlers } from './air/index.ts';
import { registerAuthHandlers } from './auth.ts';
import { registerAutomationsHandlers } from './automations/index.ts';
import { registerTriggersHandlers } from './automations/triggers.ts';
import { registerCatalogHandlers } from './catalog.ts';
import type { HandlerDeps, ServerHandlerContext } from './deps.ts';
import { registerFilesHandlers } from './files/index.ts';
import { registerEntityFoldersHandlers, registerFoldersHandlers, registerProjectFoldersHandlers } from './folders.ts';
import { registerLabelsHandlers } from './labels.ts';
import { registerLlmConnectionsHandlers } from './llm-connections.ts';
import { registerMessagingHandlers } from './messaging.ts';
import { registerOAuthHandlers } from './sources/oauth.ts';
import { registerSourcesHandlers } from './sources/index.ts';
import { registerOnboardingHandlers } from './onboarding.ts';
import { registerProjectsHandlers } from './projects.ts';
import { registerResourcesHandlers } from './resources.ts';
import { registerFlowsHandlers } from './runs/flows.ts';
import { registerTasksHandlers } from './runs/tasks.ts';
import { registerServerHandlers } from './server.ts';
import { registerSessionsHandlers } from './sessions/index.ts';
import { registerSettingsHandlers } from './settings/index.ts';
import { registerSkillsHandlers } from './skills.ts';
import { registerStatusesHandlers } from './statuses.ts';
import { registerSystemCoreHandlers } from './system/index.ts';
import { registerViewsHandlers } from './views.ts';
import { needingFolder, type Register } from './workspaces/folder-gate.ts';
import { registerWorkspaceCoreHandlers } from './workspaces/index.ts';

export type { HandlerDeps, ServerHandlerContext } from './deps.ts';

/** The groups that every server offers, in the order in which clients are told of their channels. */
const CORE_GROUPS: readonly Register[] = [
  registerAuthHandlers,
  needingFolder(registerAutomationsHandlers),
  needingFolder(registerTriggersHandlers),
  registerFilesHandlers,
  needingFolder(registerLabelsHandlers),
  registerLlmConnectionsHandlers,
  registerOAuthHandlers,
  registerOnboardingHandlers,
  needingFolder(registerResourcesHandlers),
  registerSessionsHandlers,
  registerSettingsHandlers,
  needingFolder(registerProjectsHandlers),
  needingFolder(registerFoldersHandlers),
  needingFolder(registerProjectFoldersHandlers),
  needingFolder(registerEntityFoldersHandlers),
  needingFolder(registerSkillsHandlers),
  needingFolder(registerCatalogHandlers),
  needingFolder(registerSourcesHandlers),
  needingFolder(registerStatusesHandlers),
  registerSystemCoreHandlers,
  needingFolder(registerTasksHandlers),
  needingFolder(registerFlowsHandlers),
  registerTransferHandlers,
  registerWorkspaceCoreHandlers,
  needingFolder(registerViewsHandlers),
  needingFolder(registerAirHandlers),
  needingFolder(registerColleaguesHandlers),
  registerMessagingHandlers,
];

export function registerCoreRpcHandlers(server: RpcServer, deps: HandlerDeps, context?: ServerHandlerContext): void {
  for (const register of CORE_GROUPS) register(server, deps);
  if (context) registerServerHandlers(server, deps, context);
}
