import { homedir } from 'node:os';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { classifyExternalUrl, formatBlockedUrlError } from '@velto/shared/utils/network/url-safety';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { CodedError } from '@velto/shared/protocol/errors';
import { messageOf } from '@velto/shared/utils/message-of';
import {
  requestClientOpenExternal,
  requestClientOpenPath,
  requestClientShowInFolder,
} from '../../transport/capabilities.ts';
import { pushTyped } from '../../transport/push-typed.ts';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import type { Logger } from '../../platform/types.ts';
import { callerFile, callerWorkspace } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { parseInternalDeepLink } from './deep-link.ts';
import { writeSettingsToEdit } from './unwritten-settings.ts';
import { wouldRun } from './would-run.ts';

/** Logs a failure and tells the caller what could not be done. */
async function attempt(logger: Logger, name: string, what: string, action: () => Promise<void>): Promise<void> {
  try {
    await action();
  } catch (error) {
    logger.error(`${name} error:`, messageOf(error));
    const { code } = (error ?? {}) as { code?: unknown };
    throw Object.assign(new Error(`Failed to ${what}: ${messageOf(error)}`, { cause: error }), { code });
  }
}

export const openUrl = (server: RpcServer, logger: Logger, context: RequestContext, url: string) =>
  attempt(logger, 'openUrl', 'open URL', async () => {
    const classification = classifyExternalUrl(url);
    if (classification.kind === 'dangerous') throw new CodedError('URL_BLOCKED', formatBlockedUrlError(classification));
    if (classification.kind === 'internal-deeplink' && openInWindow(server, context, new URL(url.trim()))) return;
    const result = await requestClientOpenExternal(server, context.clientId, url);
    if (!result.opened) throw new Error(`Cannot open URL on client: ${result.error}`);
  });

/** False when the link needs the desktop itself. */
function openInWindow(server: RpcServer, { clientId, workspaceId }: RequestContext, url: URL): boolean {
  const link = parseInternalDeepLink(url);
  if (!link || 'requiresExternalOpen' in link) return false;
  if ('handledNoop' in link) return true;
  const isElsewhere = link.workspaceId !== undefined && link.workspaceId !== workspaceId;
  const target = isElsewhere
    ? { to: 'workspace' as const, workspaceId: link.workspaceId! }
    : { to: 'client' as const, clientId };
  pushTyped(server, C.deeplink.NAVIGATE, target, link.navigation);
  return true;
}

/** The path would name a file of the remote machine, while this one answers. */
export function assertLocalWorkspace({ workspaceId }: Pick<RequestContext, 'workspaceId'>, operation: string): void {
  const isRemote = workspaceId && getWorkspaceByNameOrId(workspaceId)?.remoteServer;
  if (isRemote) throw new Error(`${operation} is not available for remote workspaces`);
}

async function checkPath(path: string, deps: HandlerDeps, context: RequestContext): Promise<string> {
  const expanded = path.startsWith('~') ? homedir() + path.slice(1) : path;
  // A relative path is refused there: this process's own folder means nothing to the user.
  return callerFile(deps, context, expanded);
}

export function openFile(server: RpcServer, deps: HandlerDeps, context: RequestContext, path: string): Promise<void> {
  assertLocalWorkspace(context, 'Open file');
  return attempt(deps.platform.logger, 'openFile', 'open file', async () => {
    const file = await writeSettingsToEdit(callerWorkspace(deps, context), await checkPath(path, deps, context));
    // A link's words need not tell what it leads to, so a click on one never starts a program.
    if (await wouldRun(file, path)) return requestClientShowInFolder(server, context.clientId, file);
    const { error } = await requestClientOpenPath(server, context.clientId, file);
    if (error) throw new Error(error);
  });
}

export function showInFolder(
  server: RpcServer,
  deps: HandlerDeps,
  context: RequestContext,
  path: string,
): Promise<void> {
  assertLocalWorkspace(context, 'Show in folder');
  return attempt(deps.platform.logger, 'showInFolder', 'show in folder', async () =>
    requestClientShowInFolder(server, context.clientId, await checkPath(path, deps, context)),
  );
}
