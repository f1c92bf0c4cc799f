/*
 * Checks, reads and stores the tasks of a workspace and ties each one to the chat that
 * orchestrates it. `createTask` serves new tasks and edits alike: it parses the YAML, refuses what
 * it can before writing, then saves the spec and settles on a chat as one step. Afterwards the
 * chat is brought in line with what the edit changed. YAML that is invalid or outdated comes back
 * as a result with an empty slug, while a chat that can't be used is thrown as an error.
 */
import { dirname } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import type { Session } from '@velto/shared/protocol/sessions';
import type { TaskCreateRequest, TaskCreateResult, TaskGetResult } from '@velto/shared/protocol/tasks';
import type { TaskSpec } from '@velto/shared/tasks/spec';
import { parseTaskYaml, saveTaskSpec, taskFolders } from '@velto/shared/tasks/storage';
import { unasked } from '@velto/shared/utils/disk/awaited-writes';
import { wholeOrNot } from '@velto/shared/utils/disk/whole-or-not';
import { openPath } from '@velto/shared/workspaces/inside';
import { EngineError, say } from '@velto/shared/i18n/say';
import { isValidWorkingDirectory, withHome } from '../domain/path-validation.ts';
import { notFound, toTaskValidationDto } from '../runs/validation-dto.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { SessionManager } from './session-manager.ts';
import type { TaskRunner } from '../tasks/task-runner.ts';

export { listTaskSlugs } from '@velto/shared/tasks/storage';
export { readTaskResults } from '../tasks/results.ts';

/**
 * The part of the manager that `createTask` and its helpers call; any object with these methods
 * will do.
 */
type Sessions = Pick<
  SessionManager,
  | 'getSessions'
  | 'createSession'
  | 'bindExistingSessionToTask'
  | 'adoptGeneratedTaskOrchestrator'
  | 'applyTaskLabel'
  | 'setSessionSources'
  | 'renameSession'
  | 'setSessionProjectId'
  | 'setSessionPermissionMode'
  | 'updateSessionModel'
  | 'updateWorkingDirectory'
>;

export const validateTask = (yaml: string) => toTaskValidationDto(parseTaskYaml(yaml));

/**
 * A missing file is answered with a validation that says so. A file that is there but not valid
 * still comes back with its text, so it can be shown and mended.
 */
export function getTask(runner: TaskRunner, slug: string, runId?: string): TaskGetResult {
  const yaml = taskFolders.readSpec(runner.root, slug);
  if (yaml === undefined) return { slug, validation: notFound(`Task "${slug}" not found`), run: null };
  const loaded = parseTaskYaml(yaml);
  const run = runner.get(slug, runId ?? '')?.snapshot() ?? null;
  return { slug, validation: toTaskValidationDto(loaded), spec: loaded.spec, yaml, run };
}

const UNREADABLE_FILE = say('engine.runs.unreadableFile');

const cannotAttach = (slug: string, sessionId: string) =>
  new Error(
    `Cannot attach task "${slug}" to session ${sessionId}: session is missing or already bound to a different task.`,
  );

export async function createTask(
  sessions: Sessions,
  workspace: Workspace,
  request: TaskCreateRequest,
): Promise<TaskCreateResult> {
  const parsed = parseTaskYaml(request.yaml);
  const validation = toTaskValidationDto(parsed);
  if (!parsed.valid || !parsed.spec) return { slug: '', orchestratorSessionId: '', validation };

  const { attachToExistingSession: attachTo } = request;
  // `attachToExistingSession` wins over `orchestratorSessionId`. It is an edit only if the chat
  // found is already bound to the id in the YAML: a chat of task `a` with YAML for `a` is one,
  // with YAML for `b` it is not.
  const given = sessions.getSessions(workspace.id).find(({ id }) => id === (attachTo ?? request.orchestratorSessionId));
  const isEdit = given?.taskSlug === parsed.spec.id;
  // Before anything is written: a refusal leaves no task behind.
  if (attachTo && (!given || (given.taskSlug && !isEdit))) throw cannotAttach(parsed.spec.id, attachTo);
  const stored = isEdit ? taskFolders.readSpec(workspace.rootPath, parsed.spec.id) : undefined;
  const before = stored === undefined ? undefined : parseTaskYaml(stored).spec;
  if (stored !== undefined) {
    // What can't be parsed can't be compared with the new spec, so it is refused here and not
    // overwritten.
    if (!before) throw new EngineError(UNREADABLE_FILE);
    // Without `basedOn` the stored text is compared with itself and passes. If it was based on
    // text A and the file now holds B, nothing is written and B goes back to the caller.
    if (stored !== (request.basedOn ?? stored))
      return { slug: '', orchestratorSessionId: '', validation, yaml: stored, isOutdated: true };
  }
  // Set only when an edit names another folder. From `/a` to `/b` gives `/b`; an edit that drops
  // the folder gives undefined, and the chat stays where it is.
  const newFolder = before && parsed.spec.cwd !== before.cwd ? parsed.spec.cwd : undefined;
  const check = newFolder ? isValidWorkingDirectory(withHome(newFolder)) : undefined;
  if (check?.valid === false) throw new EngineError(check.reason);
  // An edit keeps its id and so its folder. A new task takes the id that `slugFor` gives, which
  // may differ from the one in the YAML; from here on only `spec.id` counts.
  const spec = isEdit ? parsed.spec : { ...parsed.spec, id: taskFolders.slugFor(workspace.rootPath, parsed.spec.id) };
  // `findOrchestrator` can still throw after the file is written, when the chat is refused. It
  // runs inside the callback so that `wholeOrNot` covers both steps.
  const sessionId = await wholeOrNot(dirname(taskFolders.specPath(workspace.rootPath, spec.id)!), () => {
    saveTaskSpec(workspace.rootPath, spec);
    return findOrchestrator(sessions, workspace, spec, attachTo, given?.id);
  });
  // Read back from the disk, because a later edit has its `basedOn` compared with the stored text,
  // not with what was sent.
  const yaml = taskFolders.readSpec(workspace.rootPath, spec.id);
  // A task's nodes run in the folder of its chat.
  if (newFolder) await sessions.updateWorkingDirectory(sessionId, newFolder);
  if (given && before) await updateOrchestrator(sessions, given, before, spec);
  const warn = (step: string) => (error: unknown) =>
    void sessionLogger().warn(`${step} failed for orchestrator`, sessionId, error);
  // The task is there without its label, so a full drive must not have it pass for one that could not be made.
  const label = await unasked(() => sessions.applyTaskLabel(sessionId)).catch(warn('applyTaskLabel'));
  if (spec.sources?.length) await sessions.setSessionSources(sessionId, spec.sources).catch(warn('setSessionSources'));
  return { slug: spec.id, orchestratorSessionId: sessionId, validation, yaml, taskLabelId: label?.labelId };
}

/** The board shows the chat of a task, and its runs are judged there. What was changed in the chat alone stays. */
async function updateOrchestrator(
  sessions: Sessions,
  chat: Session,
  before: TaskSpec,
  { title, project, defaults = {} }: TaskSpec,
): Promise<void> {
  const { id, workspaceId, connectionLocked } = chat;
  const { permissionMode: mode, model, llmConnection = chat.llmConnection } = defaults;
  if (title !== before.title) await sessions.renameSession(id, title);
  // The form shows that of the chat, and the file may still name an earlier one.
  if (project && project !== chat.projectId) await sessions.setSessionProjectId(id, project);
  if (mode && mode !== before.defaults?.permissionMode) await sessions.setSessionPermissionMode(id, mode);
  // A chat that has begun can't follow to another connection.
  const canRun = !connectionLocked || llmConnection === chat.llmConnection;
  // Two accounts have the same models.
  const isNew = model !== before.defaults?.model || defaults.llmConnection !== before.defaults?.llmConnection;
  // A chat locked to connection X with a spec that names Y keeps its model too, since the model
  // was chosen for Y. If the spec names no connection, that of the chat is used and the model can
  // change.
  if (model && isNew && canRun) await sessions.updateSessionModel(id, workspaceId, model, llmConnection);
}

async function findOrchestrator(
  sessions: Sessions,
  { id: workspaceId, rootPath }: Workspace,
  spec: TaskSpec,
  attachTo?: string,
  draft?: string,
): Promise<string> {
  const workingDirectory = spec.cwd && openPath(rootPath, spec.cwd);
  const settings = { name: spec.title, projectId: spec.project, workingDirectory, ...spec.defaults };
  if (attachTo) {
    if (await sessions.bindExistingSessionToTask(attachTo, spec.id, settings)) return attachTo;
    throw cannotAttach(spec.id, attachTo);
  }
  // A draft that can't be adopted is no error, unlike a chat that was asked for by `attachTo`: a
  // new session is made in its place.
  if (draft && (await sessions.adoptGeneratedTaskOrchestrator(draft, spec.id, settings))) return draft;
  return (await sessions.createSession(workspaceId, { ...settings, sessionStatus: 'todo', taskSlug: spec.id })).id;
}
