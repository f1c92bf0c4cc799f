import type { Catalog } from '../../catalog/types.ts';
import type { CredentialHealthStatus } from '../../credentials/types.ts';
import type { PermissionsConfigFile } from '../../permissions/rules/permissions-schema.ts';
import type { LoadedSkill, SkillMetadata } from '../../skills/types.ts';
import type { LoadedSource } from '../../sources/types.ts';
import type { SuccessResult } from '../sessions.ts';

type ActOnSource<R = void> = (workspaceId: string, sourceSlug: string) => R;

export interface ToolsContract {
  'sources:get': (workspaceId: string) => LoadedSource[];
  'sources:create': (workspaceId: string, config: object) => unknown;
  'sources:delete': ActOnSource;
  'sources:rename': (workspaceId: string, sourceSlug: string, name: string) => void;
  'sources:saveCredentials': (workspaceId: string, sourceSlug: string, credential: string) => void;
  'sources:saveEnvSecrets': (workspaceId: string, sourceSlug: string, values: Record<string, string>) => void;
  'sources:setCost': (workspaceId: string, sourceSlug: string, costPerCallUsd: number | null) => void;
  'sources:getPermissions': ActOnSource<PermissionsConfigFile | null>;
  'sources:getMcpTools': ActOnSource<
    SuccessResult & { tools?: { name: string; description?: string; allowed: boolean }[] }
  >;
  'sources:browserSignIn': (
    workspaceId: string,
    sourceSlug: string,
    options?: { paneId?: string; checkOnly?: boolean },
  ) => { signedIn: boolean; paneId?: string; marker?: string; error?: string };

  'workspace:getPermissions': (workspaceId: string) => PermissionsConfigFile | null;
  'permissions:getDefaults': () => { config: PermissionsConfigFile | null; path: string };
  'permissions:setDenied': (change: object) => SuccessResult & { config?: PermissionsConfigFile };

  'skills:get': (workspaceId: string, workingDirectory?: string) => LoadedSkill[];
  'skills:getFiles': (workspaceId: string, skillSlug: string) => unknown[];
  'skills:create': (workspaceId: string, slug: string, metadata: SkillMetadata, content?: string) => LoadedSkill;
  'skills:delete': (workspaceId: string, skillSlug: string) => void;
  'skills:rename': (workspaceId: string, skillSlug: string, name: string) => void;
  'skills:openEditor': (workspaceId: string, skillSlug: string) => void;
  'skills:openFinder': (workspaceId: string, skillSlug: string) => void;

  'catalog:get': () => Catalog;
  'catalog:refresh': () => Catalog;
  'logo:getUrl': (serviceUrl: string, provider?: string) => string | null;
  'credentials:healthCheck': () => CredentialHealthStatus;
}
