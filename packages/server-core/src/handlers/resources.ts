/*
 * Packs sources, skills and automations of a workspace into a bundle and unpacks such a bundle
 * into a workspace. The shared bundle functions do the work, while the handlers find the
 * workspace, log the counts and pass on which files changed. An import hands over a callback that
 * clears a source's stored credentials, then tells the session manager about each changed file
 * once the import is done.
 */
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { SOURCE_CREDENTIAL_TYPES } from '@velto/shared/credentials/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import {
  exportResources,
  importResources,
  type ResourceBundle,
  type ResourceImportResult,
} from '@velto/shared/resources/bundles';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';
import { getWorkspaceOrThrow } from '../domain/index.ts';

const C = RPC_CHANNELS.resources;

export const HANDLED_CHANNELS = [C.EXPORT, C.IMPORT] as const;

/**
 * Asks for a single method of the session manager, so a caller can pass a small object with just
 * that.
 */
type Deps = Pick<HandlerDeps, 'platform'> & {
  sessionManager: Pick<HandlerDeps['sessionManager'], 'notifyConfigFileChange'>;
};

export function registerResourcesHandlers(server: RpcServer, { platform, sessionManager }: Deps): void {
  server.handle(C.EXPORT, async (_context, workspaceId, options) => {
    const result = await exportResources(getWorkspaceOrThrow(workspaceId).rootPath, options ?? {});
    // A bundle may lack a kind altogether, and the defaults let it count as 0.
    const { sources = [], skills = [], automations = [] } = result.bundle.resources;
    const counts = `${sources.length} sources, ${skills.length} skills, ${automations.length} automations`;
    const warnings = result.warnings.length > 0 ? ` (${result.warnings.length} warnings)` : '';
    platform.logger.info(`RESOURCES_EXPORT: Exported from ${workspaceId}: ${counts}${warnings}`);
    return result;
  });

  server.handle(C.IMPORT, async (_context, workspaceId, bundle, mode) => {
    const { rootPath } = getWorkspaceOrThrow(workspaceId);
    const result = await importResources(rootPath, bundle, mode, { clearSourceCredentials });
    platform.logger.info(`RESOURCES_IMPORT: Imported into ${workspaceId} (mode=${mode}): ${describe(result)}`);
    // Has to follow the import, because the files named here are to be read at once.
    for (const path of listChangedFiles(result, bundle)) sessionManager.notifyConfigFileChange(rootPath, path);
    return result;
  });
}

/** What one type of credential refuses must not keep the others: the new source could use them. */
async function clearSourceCredentials(workspaceId: string, sourceId: string): Promise<void> {
  for (const type of SOURCE_CREDENTIAL_TYPES) {
    // Each type is awaited and its rejection dropped, so the loop reaches the last type whatever
    // the earlier ones did.
    await getCredentialManager()
      .delete({ type, workspaceId, sourceId })
      .catch(() => undefined);
  }
}

/**
 * Gives one part for each kind, such as 'skills=1 imported, 0 skipped, 0 failed', joined by
 * semicolons.
 */
function describe(result: ResourceImportResult): string {
  return Object.entries(result)
    .map(
      ([kind, { imported, skipped, failed }]) =>
        `${kind}=${imported.length} imported, ${skipped.length} skipped, ${failed.length} failed`,
    )
    .join('; ');
}

/** The workspace's watcher reads them at once, instead of when the file system reports them. */
function listChangedFiles({ sources, skills, automations }: ResourceImportResult, bundle: ResourceBundle): string[] {
  // The import also takes null as a bundle and reports it as failed, so this must not assume that
  // there is one.
  const carried = bundle?.resources?.automations?.length ?? 0;
  // With nothing imported and nothing skipped, a bundle that carried 2 automations still counts as
  // a change. If 1 was skipped and none imported, it does not.
  const isChanged = automations.imported.length > 0 || (automations.skipped.length === 0 && carried > 0);
  // Paths are relative to the workspace root. All automations share one file, so it is named once
  // however many came in, while each source and skill has its own.
  return [
    ...(isChanged ? ['automations.json'] : []),
    ...sources.imported.map((slug) => `sources/${slug}/config.json`),
    ...skills.imported.map((slug) => `skills/${slug}/SKILL.md`),
  ];
}
