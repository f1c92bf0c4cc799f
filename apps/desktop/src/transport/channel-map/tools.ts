import type { PermissionsConfigFile } from '@velto/shared/permissions/rules/permissions-schema';
import type { Catalog } from '@velto/shared/catalog/types';
import type { CredentialHealthStatus } from '@velto/shared/credentials/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { SuccessResult } from '@velto/shared/protocol/sessions';
import type { LoadedSkill, SkillMetadata } from '@velto/shared/skills/types';
import { invoke, listener, type ChannelMap } from './entry.ts';

type ActOnSource<R = void> = (workspaceId: string, sourceSlug: string) => R;

export const tools = {
  getSources: invoke<(workspaceId: string) => unknown[]>(C.sources.GET),
  createSource: invoke<(workspaceId: string, config: object) => unknown>(C.sources.CREATE),
  deleteSource: invoke<ActOnSource>(C.sources.DELETE),
  renameSource: invoke<(workspaceId: string, sourceSlug: string, name: string) => void>(C.sources.RENAME),
  saveSourceCredentials: invoke<(workspaceId: string, sourceSlug: string, credential: string) => void>(
    C.sources.SAVE_CREDENTIALS,
  ),
  saveSourceEnvSecrets: invoke<(workspaceId: string, sourceSlug: string, values: Record<string, string>) => void>(
    C.sources.SAVE_ENV_SECRETS,
  ),
  setSourceCost: invoke<(workspaceId: string, sourceSlug: string, costPerCallUsd: number | null) => void>(
    C.sources.SET_COST,
  ),
  getSourcePermissions: invoke<ActOnSource<PermissionsConfigFile | null>>(C.sources.GET_PERMISSIONS),
  getSourceMcpTools: invoke<
    ActOnSource<SuccessResult & { tools?: { name: string; description?: string; allowed: boolean }[] }>
  >(C.sources.GET_MCP_TOOLS),
  browserConnectorSignIn: invoke<
    (
      workspaceId: string,
      sourceSlug: string,
      options?: { paneId?: string; checkOnly?: boolean },
    ) => { signedIn: boolean; paneId?: string; marker?: string; error?: string }
  >(C.sources.BROWSER_SIGN_IN),
  onSourcesChanged: listener(C.sources.CHANGED),

  getWorkspacePermissions: invoke<(workspaceId: string) => PermissionsConfigFile | null>(C.workspace.GET_PERMISSIONS),
  getDefaultPermissions: invoke<() => { config: PermissionsConfigFile | null; path: string }>(
    C.permissions.GET_DEFAULTS,
  ),
  setPermissionDenied: invoke<(change: object) => SuccessResult & { config?: PermissionsConfigFile }>(
    C.permissions.SET_DENIED,
  ),
  onDefaultPermissionsChanged: listener(C.permissions.DEFAULTS_CHANGED),

  getSkills: invoke<(workspaceId: string, workingDirectory?: string) => LoadedSkill[]>(C.skills.GET),
  getSkillFiles: invoke<(workspaceId: string, skillSlug: string) => unknown[]>(C.skills.GET_FILES),
  createSkill: invoke<(workspaceId: string, slug: string, metadata: SkillMetadata, content: string) => LoadedSkill>(
    C.skills.CREATE,
  ),
  deleteSkill: invoke<(workspaceId: string, skillSlug: string) => void>(C.skills.DELETE),
  renameSkill: invoke<(workspaceId: string, skillSlug: string, name: string) => void>(C.skills.RENAME),
  openSkillInEditor: invoke<(workspaceId: string, skillSlug: string) => void>(C.skills.OPEN_EDITOR),
  openSkillInFinder: invoke<(workspaceId: string, skillSlug: string) => void>(C.skills.OPEN_FINDER),
  onSkillsChanged: listener(C.skills.CHANGED),

  getCatalog: invoke<() => Catalog>(C.catalog.GET),
  refreshCatalog: invoke<() => Catalog>(C.catalog.REFRESH),
  getLogoUrl: invoke<(serviceUrl: string, provider?: string) => string | null>(C.logo.GET_URL),
  getCredentialHealth: invoke<() => CredentialHealthStatus>(C.credentials.HEALTH_CHECK),
} satisfies ChannelMap;
