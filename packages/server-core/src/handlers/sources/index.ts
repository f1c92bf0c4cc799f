/*
 * Registers the calls with which windows list, create, change and delete a workspace's sources,
 * and store secrets for them. Most handlers resolve the workspace's root folder and hand the work
 * to the shared storage or credential modules, so little logic lives here. What goes back to a
 * window about a source passes through a filter for inline secrets first. Listing tools and
 * reading permission files are delegated to the two neighbouring modules, the latter registered on
 * the same server.
 */
import { validateAllSources } from '@velto/shared/config/validators/sources';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { channelsOf, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { createSource } from '@velto/shared/sources/create';
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { sourcesForWindows, withoutInlineSecrets } from '@velto/shared/sources/inline-secrets';
import * as store from '@velto/shared/sources/storage';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { rootOf } from '../../domain/workspaces.ts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';
import { registerPermissionFileHandlers } from './permission-files.ts';

const { sources: SOURCES } = C;

/**
 * GET_PERMISSIONS is registered by permission-files.ts and CHANGED is a push that oauth.ts sends,
 * so neither has a handler in this module.
 */
export const HANDLED_CHANNELS = channelsOf(SOURCES, SOURCES.GET_PERMISSIONS, SOURCES.BROWSER_SIGN_IN, SOURCES.CHANGED);

/** Pushes nothing: the workspace's watcher tells the windows when it sees the files change. */
export function registerSourcesHandlers(
  server: RpcServer,
  { platform: { logger } }: Pick<HandlerDeps, 'platform'>,
): void {
  // An unknown workspace is logged and answered with an empty list, so the window need not handle
  // a failure here.
  server.handle(SOURCES.GET, (_context, workspaceId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    if (workspace) return sourcesForWindows(store.loadWorkspaceSources(workspace.rootPath));
    logger.error(`SOURCES_GET: Workspace not found: ${workspaceId}`);
    return [];
  });
  server.handle(SOURCES.GET_PROBLEMS, (_context, workspaceId) => validateAllSources(rootOf(workspaceId)).errors);
  server.handle(SOURCES.CREATE, async (_context, workspaceId, config) => {
    // The spread comes first so that the fallbacks replace missing values: a config with only the
    // name 'Tracker' is created with provider 'custom' and type 'mcp'.
    const created = await createSource(rootOf(workspaceId), {
      ...config,
      name: config.name || 'New Source',
      provider: config.provider || 'custom',
      type: config.type || 'mcp',
    });
    // The config may have brought keys in its env or headers, and the answer goes to a window.
    return withoutInlineSecrets(created);
  });
  server.handle(SOURCES.RENAME, (_context, workspaceId, slug, name) =>
    store.renameSource(rootOf(workspaceId), slug, name),
  );
  server.handle(SOURCES.SET_COST, (_context, workspaceId, slug, cost) =>
    store.setSourceCostPerCall(rootOf(workspaceId), slug, cost),
  );
  server.handle(SOURCES.DELETE, (_context, workspaceId, slug) => {
    const root = rootOf(workspaceId);
    // Deleting comes first: if it throws, as for the slug '..', the defaults stay as they were.
    store.deleteSource(root, slug);
    removeFromDefaults(root, slug);
  });
  server.handle(SOURCES.START_OAUTH, () => ({
    success: false,
    error: 'Deprecated: use the client-side performOAuth() flow (oauth:start + oauth:complete) instead',
  }));
  server.handle(SOURCES.SAVE_CREDENTIALS, async (_context, workspaceId, slug, value) => {
    const root = rootOf(workspaceId);
    const { keepTypedKey } = await import('@velto/shared/agent/session-tools/typed-key');
    // A refused key rejects the call, and then the log line below is not written.
    await keepTypedKey(store.loadSourceOrThrow(root, slug), value);
    logger.info(`Saved credentials for source: ${slug}`);
  });
  server.handle(SOURCES.SAVE_ENV_SECRETS, async (_context, workspaceId, slug, values) => {
    await getSourceCredentialManager().saveEnvSecrets(store.loadSourceOrThrow(rootOf(workspaceId), slug), values);
    // Logs the names of the variables and leaves out their values.
    logger.info(`Saved env secrets for source ${slug}: ${Object.keys(values).join(', ')}`);
  });
  server.handle(SOURCES.GET_MCP_TOOLS, async (_context, workspaceId, slug) => {
    const { listMcpTools } = await import('./mcp-tools.ts');
    return listMcpTools(workspaceId, slug, logger);
  });
  registerPermissionFileHandlers(server, logger);
}

/**
 * Saves the config only if the slug is listed, so an unrelated delete does not touch the file.
 * ['a', 'tracker', 'b'] without 'tracker' becomes ['a', 'b']; both spreads carry the other
 * settings over.
 */
function removeFromDefaults(root: string, slug: string): void {
  const config = loadWorkspaceConfig(root);
  if (!config?.defaults?.enabledSourceSlugs?.includes(slug)) return;
  const enabledSourceSlugs = config.defaults.enabledSourceSlugs.filter((other) => other !== slug);
  saveWorkspaceConfig(root, { ...config, defaults: { ...config.defaults, enabledSourceSlugs } });
}
