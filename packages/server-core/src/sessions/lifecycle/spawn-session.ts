import type { SpawnSessionRequest, SpawnSessionResult } from '@velto/shared/agent/backend/types';
import { loadLabelConfig } from '@velto/shared/labels/config';
import { resolveSessionLabels } from '@velto/shared/labels/resolve';
import { agentWordsAfter, withinReach } from '@velto/shared/permissions/reach';
import { withHome } from '../../domain/path-validation.ts';
import { readAgentAttachments } from '../agents/agent-attachments.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import type { ManagedSession } from '../types.ts';
import type { SessionLifecycle } from './lifecycle.ts';

/** A task that an agent hands to a session of its own, which works on by itself. */
export async function spawnSession(
  { lifecycle, inbox }: SessionTurns & { lifecycle: SessionLifecycle },
  parent: ManagedSession,
  request: SpawnSessionRequest,
): Promise<SpawnSessionResult> {
  const { prompt, name, attachments } = request;
  const workingDirectory = request.workingDirectory && withHome(request.workingDirectory);
  sessionLogger().info(`Session ${parent.id} spawns a session: ${name ?? '(unnamed)'}`);
  const limit = parent.permissionMode ?? 'ask';
  // Agents write names, and a label is shown only by its id.
  const labels = resolveSessionLabels(request.labels ?? [], loadLabelConfig(parent.workspace.rootPath).labels);
  const words = {
    name,
    workingDirectory,
    labels: request.labels ? [...labels.resolved, ...labels.unknown] : parent.labels,
  };
  const session = await lifecycle.create(parent.workspace.id, {
    ...words,
    agentWords: agentWordsAfter(parent, words, limit),
    llmConnection: request.llmConnection ?? parent.llmConnection,
    model: request.model ?? parent.model,
    enabledSourceSlugs: request.enabledSourceSlugs ?? parent.enabledSourceSlugs,
    // An agent that has to ask must not get round it by way of a child that needs not.
    permissionMode: withinReach(request.permissionMode ?? limit, limit),
    thinkingLevel: request.thinkingLevel ?? parent.thinkingLevel,
    projectId: request.projectId ?? parent.projectId,
    parentSessionId: parent.id,
    // Without its depth, an automation's session could start automations through its children without end.
    triggeredBy: parent.triggeredBy,
  });
  const folders = workingDirectory ? [workingDirectory] : [];
  const files = await readAgentAttachments(parent, attachments, 'Spawn session', folders);
  inbox
    .send(session.id, { message: prompt, attachments: files, purpose: 'agent' })
    .catch((error: unknown) =>
      sessionLogger().error(`Failed to send message to spawned session ${session.id}:`, error),
    );
  return {
    sessionId: session.id,
    name: session.name ?? name ?? session.id,
    status: 'started',
    connection: session.llmConnection,
    model: session.model,
  };
}
