/*
 * Turns a command sent by a client into calls on the session manager, and holds the schema for the
 * options of a new session. A command enters through `runSessionCommand`: a switch sets a fixed
 * field to a fixed value, while the others have their fields parsed by `FIELDS` and are then run
 * by the entry of the same name in `COMMANDS`. Both tables are keyed by `Served`, so the type
 * check demands an entry in each for a new command. Nothing is kept between calls.
 */
import type { AnnotationV1 } from '@velto/core/index';
import { isValidThinkingLevel, THINKING_LEVEL_IDS, type ThinkingLevel } from '@velto/shared/config/models/thinking';
import type {
  SessionCommand,
  SessionCommandFields,
  SessionCommandResult,
  SessionCommandType,
  SystemPromptPreset,
} from '@velto/shared/protocol/sessions';
import { fieldsWith, SWITCHES, type SwitchCommand } from '@velto/shared/sessions/types';
import { z } from 'zod';
import { schemasOf } from '../../sessions/records/field-schemas.ts';
import type { HandlerDeps } from '../deps.ts';

const text = z.string();
const texts = z.array(text);
/**
 * Null passes, but the field must be there: `setProjectId` with `projectId: null` is accepted,
 * without the field it is refused.
 */
const nullableText = text.nullable();
const annotation = z.custom<AnnotationV1>((value) => typeof value === 'object' && value !== null);
const patch = z.custom<Partial<AnnotationV1>>((value) => typeof value === 'object' && value !== null);
/**
 * Lets a client send null or leave a field out, and makes both undefined. Other falsy values stay:
 * false remains false and an empty string remains one.
 */
const absent = <T extends z.ZodType>(type: T) => type.nullish().transform((value) => value ?? undefined);
const shareOptions = absent(
  z.object({
    mode: absent(z.enum(['full', 'selection', 'single'])),
    messageIds: absent(texts),
    pin: absent(text),
    air: absent(z.record(text, z.unknown())),
  }),
);

/**
 * Switch commands are left out, since `runSessionCommand` answers them from `SWITCHES` before it
 * looks at the tables below.
 */
type Served = Exclude<SessionCommandType, SwitchCommand>;

/** The fields of each command, as they arrive from a client. */
const FIELDS: { [Type in Served]: z.ZodType<SessionCommandFields[Type]> } = {
  rename: z.object({ name: text }),
  setSessionStatus: z.object({ state: text }),
  markRead: z.object({}),
  markUnread: z.object({}),
  setActiveViewing: z.object({ workspaceId: text }),
  setPermissionMode: z.object({ mode: z.enum(['safe', 'ask', 'allow-all']) }),
  setThinkingLevel: z.object({ level: z.custom<ThinkingLevel>() }),
  updateWorkingDirectory: z.object({ dir: text }),
  setSources: z.object({ sourceSlugs: texts }),
  setLabels: z.object({ labels: texts }),
  setProjectId: z.object({ projectId: nullableText }),
  setFolderId: z.object({ folderId: nullableText }),
  setKanbanColumn: z.object({ column: z.string().min(1).nullable() }),
  showInFinder: z.object({}),
  copyPath: z.object({}),
  checkSharing: z.object({}),
  shareToViewer: z.object({ options: shareOptions }),
  shareChainToViewer: z.object({ sessionIds: texts, options: shareOptions }),
  updateShare: z.object({ options: shareOptions }),
  revokeShare: z.object({}),
  refreshTitle: z.object({ words: z.array(z.string()).optional() }),
  setConnection: z.object({ connectionSlug: text }),
  setPendingPlanExecution: z.object({ planPath: text, draftInputSnapshot: text }),
  markCompactionComplete: z.object({}),
  markPendingPlanExecutionDispatched: z.object({}),
  clearPendingPlanExecution: z.object({}),
  addAnnotation: z.object({ messageId: text, annotation }),
  removeAnnotation: z.object({ messageId: text, annotationId: text }),
  updateAnnotation: z.object({ messageId: text, annotationId: text, patch }),
};

/**
 * One signature for all commands, typed by the command's own fields and result. Entries name just
 * the arguments they need; the client ID is used by `setActiveViewing` alone.
 */
type Run<Type extends Served> = (
  deps: HandlerDeps,
  sessionId: string,
  fields: SessionCommandFields[Type],
  clientId: string,
) => SessionCommandResult<Type> | Promise<SessionCommandResult<Type>>;

const COMMANDS: { [Type in Served]: Run<Type> } = {
  rename: ({ sessionManager }, id, { name }) => sessionManager.renameSession(id, name),
  setSessionStatus: ({ sessionManager }, id, { state }) => sessionManager.setSessionStatus(id, state),
  markRead: ({ sessionManager }, id) => sessionManager.markSessionRead(id),
  markUnread: ({ sessionManager }, id) => sessionManager.markSessionUnread(id),
  setActiveViewing: ({ sessionManager }, id, { workspaceId }, clientId) =>
    sessionManager.setActiveViewingSession(id, workspaceId, clientId),
  setPermissionMode: ({ sessionManager }, id, { mode }) => sessionManager.setSessionPermissionMode(id, mode),
  // The schema takes any value as the level, so it is checked here, where the error can list the
  // valid ones.
  setThinkingLevel({ sessionManager }, id, { level }) {
    if (isValidThinkingLevel(level)) return sessionManager.setSessionThinkingLevel(id, level);
    throw new Error(`Invalid thinking level: ${level}. Valid values: ${THINKING_LEVEL_IDS.join(', ')}`);
  },
  updateWorkingDirectory: ({ sessionManager }, id, { dir }) => sessionManager.updateWorkingDirectory(id, dir),
  setSources: ({ sessionManager }, id, { sourceSlugs }) => sessionManager.setSessionSources(id, sourceSlugs),
  setLabels: ({ sessionManager }, id, { labels }) => sessionManager.setSessionLabels(id, labels),
  setProjectId: ({ sessionManager }, id, { projectId }) => sessionManager.setSessionProjectId(id, projectId),
  setFolderId: ({ sessionManager }, id, { folderId }) => sessionManager.setSessionFolderId(id, folderId),
  // `column` is null or has at least one character by now, as the schema refuses an empty string.
  setKanbanColumn: ({ sessionManager }, id, { column }) => sessionManager.setKanbanColumn(id, column),
  // Does nothing when the session has no path, or when the platform has no `showItemInFolder`.
  showInFinder({ sessionManager, platform }, id) {
    const path = sessionManager.getSessionPath(id);
    if (path) platform.showItemInFolder?.(path);
  },
  copyPath({ sessionManager }, id) {
    const path = sessionManager.getSessionPath(id);
    return path ? { success: true, path } : { success: false };
  },
  // The ID isn't passed on, yet the session must exist, as this command is not in `FOR_ANY_ID`.
  checkSharing: ({ sessionManager }) => sessionManager.checkSharing(),
  shareToViewer: ({ sessionManager }, id, { options }) => sessionManager.shareToViewer(id, options),
  shareChainToViewer: ({ sessionManager }, _id, { sessionIds, options }) =>
    sessionManager.shareChainToViewer(sessionIds, options),
  updateShare: ({ sessionManager }, id, { options }) => sessionManager.updateShare(id, options),
  revokeShare: ({ sessionManager }, id) => sessionManager.revokeShare(id),
  refreshTitle({ sessionManager, platform }, id, { words }) {
    platform.logger.info(`IPC: refreshTitle received for session ${id}`);
    return sessionManager.refreshTitle(id, words);
  },
  setConnection({ sessionManager, platform }, id, { connectionSlug }) {
    platform.logger.info(`IPC: setConnection received for session ${id}, connection: ${connectionSlug}`);
    return sessionManager.setSessionConnection(id, connectionSlug);
  },
  setPendingPlanExecution: ({ sessionManager }, id, { planPath, draftInputSnapshot }) =>
    sessionManager.setPendingPlanExecution(id, planPath, draftInputSnapshot),
  markCompactionComplete: ({ sessionManager }, id) => sessionManager.markCompactionComplete(id),
  markPendingPlanExecutionDispatched: ({ sessionManager }, id) => sessionManager.markPendingPlanExecutionDispatched(id),
  clearPendingPlanExecution: ({ sessionManager }, id) => sessionManager.clearPendingPlanExecution(id),
  addAnnotation: ({ sessionManager }, id, { messageId, annotation: given }) =>
    sessionManager.addMessageAnnotation(id, messageId, given),
  removeAnnotation: ({ sessionManager }, id, { messageId, annotationId }) =>
    sessionManager.removeMessageAnnotation(id, messageId, annotationId),
  updateAnnotation: ({ sessionManager }, id, { messageId, annotationId, patch: given }) =>
    sessionManager.updateMessageAnnotation(id, messageId, annotationId, given),
};

/** Windows send these by themselves, also just after a deletion, or the answer tells that the session is unknown. */
const FOR_ANY_ID: ReadonlySet<Served> = new Set([
  'markRead',
  'setActiveViewing',
  'markCompactionComplete',
  'markPendingPlanExecutionDispatched',
  'clearPendingPlanExecution',
  'showInFinder',
  'copyPath',
  'refreshTitle',
  'setConnection',
  'shareToViewer',
  'shareChainToViewer',
  'updateShare',
  'revokeShare',
] as const);

/** Runs one command on a session; fields that do not fit the command are refused before anything changes. */
export async function runSessionCommand(
  deps: HandlerDeps,
  sessionId: string,
  command: SessionCommand,
  clientId: string,
): Promise<SessionCommandResult> {
  const { sessionManager } = deps;
  // A null command gives an undefined type, which neither table has, so it ends as an unknown
  // command rather than a TypeError.
  const type = command?.type;
  // A session counts as known when it has a path. This is a function because the check comes at
  // different points and is left out for some commands.
  const requireSession = () => {
    if (!sessionManager.getSessionPath(sessionId)) throw new Error(`Session not found: ${sessionId}`);
  };
  // `hasOwn` and not `in`, or a type such as "toString" would be found on the prototype and taken
  // for a command.
  if (Object.hasOwn(SWITCHES, type)) {
    const { field, value } = SWITCHES[type as SwitchCommand];
    requireSession();
    return sessionManager.setSessionField(sessionId, field, value);
  }
  if (!Object.hasOwn(FIELDS, type)) throw new Error(`Unknown session command: ${JSON.stringify(command)}`);
  const served = type as Served;
  // Parses the whole command. The object schemas drop keys they don't name, so `type` isn't among
  // the fields handed on.
  const fields = FIELDS[served].safeParse(command);
  if (!fields.success) throw new Error(`Invalid session command "${type}": ${z.prettifyError(fields.error)}`);
  // Comes after the parse, so a `rename` without a name for an unknown session is refused for its
  // fields.
  if (!FOR_ANY_ID.has(served)) requireSession();
  // Both tables are read with the same key, so fields and entry belong together. The casts are
  // needed since the compiler can't follow that.
  return (COMMANDS[served] as Run<Served>)(deps, sessionId, fields.data as never, clientId);
}

/**
 * `satisfies` makes the compiler refuse a name that is not a preset, but it doesn't notice a
 * preset missing from the list.
 */
const preset = z.enum(['default', 'mini', 'air-block'] satisfies SystemPromptPreset[]);

/** What a window may ask of a new session. */
export const createSessionOptions = z
  .object({
    ...schemasOf(fieldsWith('given'), absent),
    systemPromptPreset: absent(preset),
    applyTaskLabel: absent(z.boolean()),
    skipWarmUp: absent(z.boolean()),
    goesUnused: absent(z.boolean()),
    branchFromSessionId: absent(text),
    branchFromMessageId: absent(text),
  })
  .partial();
