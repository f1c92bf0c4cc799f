/*
 * Types the requests for sources, permissions, skills and the catalog. Sources and skills are
 * addressed by workspace id and slug together, whereas the defaults of permissions, the catalog
 * and the credentials check take no workspace. Results that can fail in an expected way carry the
 * reason as data, such as `lacks` or `error`, next to optional fields that a caller has to test
 * before use.
 */
import type { Catalog } from '../../catalog/types.ts';
import type { CredentialHealthStatus } from '../../credentials/types.ts';
import type { PermissionsConfigFile } from '../../permissions/rules/permissions-schema.ts';
import type { LoadedSkill, SkillFolderEntry, SkillMetadata } from '../../skills/types.ts';
import type {
  CreateSourceInput,
  FolderSourceConfig,
  LoadedSource,
  McpToolWithPermission,
} from '../../sources/types.ts';
import type { SuccessResult } from '../sessions.ts';

/**
 * Without a type argument the result is `void`, as for "sources:delete".
 * `ActOnSource<PermissionsConfigFile | null>` keeps the two arguments and changes just the answer.
 */
type ActOnSource<R = void> = (workspaceId: string, sourceSlug: string) => R;

/**
 * One change to the lists of what is denied. `{ scope: 'workspace', workspaceId: 'w1', type:
 * 'bash', pattern: 'p', denied: true }` concerns the commands in the file of `w1`. `{ applyToAll:
 * true, denied: false }` has no scope, so it concerns both lists of the application's defaults.
 */
export interface DeniedToggle {
  /** "workspace" for the file of `workspaceId`, anything else for the application's defaults. */
  scope?: string;
  /**
   * Counts only with the scope "workspace". The compiler does not demand it there, since `scope`
   * is a plain string.
   */
  workspaceId?: string;
  /** "bash" for commands, anything else for the tools of sources. */
  type?: string;
  /**
   * Optional because `applyToAll` makes it needless.
   */
  pattern?: string;
  /**
   * The state wanted, not a request to flip the present one, so a caller has to know which it
   * wants. It is the one required field.
   */
  denied: boolean;
  /** Both lists at once, whatever `type` and `pattern` say. */
  applyToAll?: boolean;
}

/**
 * "oauth:revoke" takes a source's slug without a workspace id, unlike the "sources:" rows.
 * "sources:setCost" requires its cost argument but lets it be null, so having no cost is said
 * outright and never by leaving it out.
 */
export interface ToolsContract {
  'sources:get': (workspaceId: string) => LoadedSource[];
  /** What is wrong with the sources' files; one that can't be read is missing from the list. */
  'sources:getProblems': (workspaceId: string) => { file: string; path: string; message: string }[];
  'sources:create': (workspaceId: string, config: Partial<CreateSourceInput>) => FolderSourceConfig;
  'sources:delete': ActOnSource;
  'sources:rename': (workspaceId: string, sourceSlug: string, name: string) => void;
  'sources:saveCredentials': (workspaceId: string, sourceSlug: string, credential: string) => void;
  'sources:saveEnvSecrets': (workspaceId: string, sourceSlug: string, values: Record<string, string>) => void;
  'sources:setCost': (workspaceId: string, sourceSlug: string, costPerCallUsd: number | null) => void;
  'sources:getPermissions': ActOnSource<PermissionsConfigFile | null>;
  'sources:getMcpTools': ActOnSource<
    SuccessResult & { tools?: McpToolWithPermission[]; lacks?: 'sign-in' | 'local-servers' }
  >;
  'sources:browserSignIn': (
    workspaceId: string,
    sourceSlug: string,
    options?: { paneId?: string; checkOnly?: boolean },
  ) => { signedIn: boolean; paneId?: string; marker?: string; error?: string };

  'oauth:revoke': (request: { sourceSlug: string }) => SuccessResult;

  'workspace:getPermissions': (workspaceId: string) => PermissionsConfigFile | null;
  'permissions:getDefaults': () => { config: PermissionsConfigFile | null; path: string; problem?: string };
  'permissions:setDenied': (change: DeniedToggle) => SuccessResult & { config?: PermissionsConfigFile };

  'skills:get': (workspaceId: string, workingDirectory?: string) => LoadedSkill[];
  'skills:getFiles': (workspaceId: string, skillSlug: string) => SkillFolderEntry[];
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
