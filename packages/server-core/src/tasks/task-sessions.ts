/*
 * Ties sessions to tasks in two ways: a label shared by all that belong together, and a slug that
 * makes one session the task's orchestrator. Labelling looks the session up, takes the label of
 * its parent or makes one, and writes it to whichever of the two lacks it. Binding first decides
 * whether the session may take the slug, and only then are the settings carried over, saved and
 * told to listeners. Both change the live session objects held by the engine, and an unknown
 * session id ends either call with no change.
 */
import { findTaskItemLabelId } from '@velto/shared/labels/nodes';
import { listLabels } from '@velto/shared/labels/operations';
import { ensureTaskItemLabel } from '@velto/shared/labels/task-labels';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { reachOf } from '@velto/shared/permissions/reach';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import type { SessionParts } from '../sessions/agents/session-parts.ts';
import { setMode } from '../sessions/requests/permission-modes.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { ManagedSession } from '../sessions/types.ts';

/** What a task's spec says about its orchestrator. */
export type TaskSettings = Pick<
  CreateSessionOptions,
  'name' | 'projectId' | 'workingDirectory' | 'model' | 'llmConnection' | 'permissionMode'
>;

/** One label holds the sessions of a task together. A chat that gains its first subtask becomes a task. */
export async function applyTaskLabel(
  engine: SessionParts,
  sessionId: string,
  parentSessionId?: string,
): Promise<{ labelId: string } | undefined> {
  const { sessions, properties } = engine;
  const session = sessions.get(sessionId);
  if (!session) return undefined;
  const { rootPath } = session.workspace;
  const tree = listLabels(rootPath);
  const labelOf = ({ labels }: ManagedSession) => findTaskItemLabelId(labels ?? [], tree);
  const own = labelOf(session);
  if (own) return { labelId: own };
  // Without a parent, or with one that is not known, the session is its own head, and a new label
  // then bears its name.
  const head = sessions.get(parentSessionId ?? '') ?? session;
  const known = labelOf(head);
  const labelId = known ?? ensureTaskItemLabel(rootPath, head.name || 'task').itemId;
  // A new one is made of the name.
  const reach = reachOf(known ?? head.name, head.agentWords);
  // No wait before both have it: siblings are made side by side, and each would make a label of its own.
  const lacking = [...new Set([head, session])].filter((member) => !labelOf(member));
  await Promise.all(
    lacking.map((member) => properties.set(member, 'labels', [...(member.labels ?? []), labelId], reach)),
  );
  return { labelId };
}

/** A session never moves from one task to another. */
export async function bindToTask(
  engine: SessionParts,
  sessionId: string,
  taskSlug: string,
  settings: TaskSettings = {},
  { onlyDraft = false } = {},
): Promise<boolean> {
  const session = engine.sessions.get(sessionId);
  // Logs the reason and answers false, so that a refusal can stand as a return value.
  const refuse = (reason: string) => {
    sessionLogger().warn(`${onlyDraft ? 'adoptGeneratedTaskOrchestrator' : 'bindExistingSessionToTask'}: ${reason}`);
    return false;
  };
  if (!session) return refuse('session not found');
  // A session bound to "a" answers true for "a", though the settings are not applied again, and
  // false for "b".
  if (session.taskSlug) return session.taskSlug === taskSlug || refuse('slug mismatch, refusing to rebind');
  if (onlyDraft && !session.taskDraft) return refuse('session is not a task draft');
  await reconcile(engine, session, taskSlug, settings);
  return true;
}

async function reconcile(
  engine: SessionParts,
  session: ManagedSession,
  taskSlug: string,
  settings: TaskSettings,
): Promise<void> {
  const { events, history, properties, signals } = engine;
  // Undefined when the setting equals the session's value and also when it is absent, so a spec
  // that omits something never clears it.
  const changed = <Key extends keyof TaskSettings>(key: Key) =>
    settings[key] === session[key] ? undefined : settings[key];
  const [name, directory, mode] = [changed('name'), changed('workingDirectory'), changed('permissionMode')];
  const wanted = changed('llmConnection');
  // A locked session keeps its connection, and so does one whose wanted connection the store does
  // not have.
  const llmConnection = wanted && !session.connectionLocked && getLlmConnection(wanted) ? wanted : undefined;
  // The model was named for that connection, and the session's own need not serve it.
  const model = wanted && !llmConnection ? undefined : changed('model');
  const { projectId } = settings;
  // Built while taskDraft still has its old value: a draft comes out of hiding here, and other
  // sessions keep their hidden flag. An absent projectId gets no key, since Object.assign would
  // write undefined over the present one.
  const binding = {
    taskSlug,
    taskDraft: false,
    ...(session.taskDraft && { hidden: false }),
    ...(projectId && { projectId }),
  };
  const changes = { ...binding, ...(name && { name }), ...(llmConnection && { llmConnection }) };
  // Comes before setModel, which thus finds the new connection already on the session.
  Object.assign(session, changes);
  if (model) await properties.setModel(session, model);
  if (directory) await properties.updateWorkingDirectory(session, directory);
  if (mode) setMode(engine, session, mode);
  // Listeners are told after the save, so a save that rejects announces nothing.
  await history.save(session, changes);
  events.emit(session, 'session_metadata_changed', { changes: binding });
  if (name) events.emit(session, 'name_changed', { name });
  if (llmConnection) properties.tellConnection(session, llmConnection);
  signals.raise('sessionChanged', session);
}
