import { expandPath } from '@velto/shared/utils/paths';
import { resolveBackendContext } from '@velto/shared/agent/backend/factory';
import { getLlmConnection, getLlmConnections } from '@velto/shared/config/llm/llm-connection-store';
import type { SessionBundle } from '@velto/shared/sessions/bundles/bundle';
import { isBackendId } from '@velto/shared/sessions/turn-anchors';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';
import { folderOf, loadAnchors } from '../records/anchors.ts';
import { planFork } from '../branching/plan-fork.ts';
import type { ManagedSession } from '../types.ts';

/** The workspace's default when it is of that type, else the first one that is. */
export function findCompatibleLlmConnection(workspaceRootPath: string, providerType: string): string | null {
  const preferred = loadWorkspaceConfig(workspaceRootPath)?.defaults?.defaultLlmConnection;
  const compatible = getLlmConnections().filter((connection) => connection.providerType === providerType);
  return (compatible.find(({ slug }) => slug === preferred) ?? compatible[0])?.slug ?? null;
}

/**
 * Lets an imported copy go on in a backend conversation of its own: resumed, the original's would get the turns of
 * both. `original` is the exported session when this server holds it.
 */
export async function continueAsFork(
  session: ManagedSession,
  { session: { header, messages }, branchInfo }: SessionBundle,
  original: ManagedSession | undefined,
): Promise<void> {
  const providerType = session.llmConnection && getLlmConnection(session.llmConnection)?.providerType;
  const slug = providerType ? findCompatibleLlmConnection(session.workspace.rootPath, providerType) : null;
  const sdkSessionId = isBackendId(header.sdkSessionId) ? header.sdkSessionId : undefined;
  const canFork = slug !== null && (sdkSessionId ?? branchInfo) !== undefined;
  session.llmConnection = canFork ? slug : undefined;
  session.connectionLocked = false;
  session.thinkingLevel = undefined;
  session.workingDirectory = undefined;
  // A summary says little of the latest turns; an agent that has no conversation to fork is told them.
  session.branchSeedFromMessageId = messages[0]?.id;
  if (!canFork) return;

  const { provider } = resolveBackendContext({ sessionConnectionSlug: slug });
  // The coding agent keeps its conversations in the session's folder, so they came along.
  const cameAlong = provider === 'pi';
  if (cameAlong) session.branchFromSessionPath = folderOf(session);
  if (branchInfo) {
    session.branchFromSdkSessionId = branchInfo.sdkSessionId;
    session.branchFromSdkTurnId = branchInfo.sdkTurnId;
    session.branchFromSdkCwd = branchInfo.sdkCwd;
  } else if (sdkSessionId && provider !== 'cursor') {
    const { branchSeedFromMessageId, ...fork } = planFork({
      messages,
      anchors: await loadAnchors(provider, folderOf(session), sdkSessionId),
      wholeConversationId: sdkSessionId,
      sdkCwd: original?.sdkCwd ?? (typeof header.sdkCwd === 'string' ? expandPath(header.sdkCwd) : undefined),
    });
    Object.assign(session, fork);
    if (cameAlong || original) session.branchSeedFromMessageId = branchSeedFromMessageId;
  }
}
