/*
 * Dispatches each pushed event to the reducer for its type and returns the next state together
 * with the effects that the caller has to carry out. Before the reducer runs, `withoutRetryStatus`
 * goes over the state, so handlers work on its result. Handlers that return just a state are
 * wrapped to fit the table. Rows differ in what they do to identity: `quiet` passes the session on
 * as it is, so nobody is notified, while `copied` makes a new one.
 */
import { quiet } from './helpers.ts';
import * as message from './message-handlers.ts';
import * as metadata from './metadata-handlers.ts';
import * as text from './text-handlers.ts';
import * as tool from './tool-handlers.ts';
import * as turn from './turn-handlers.ts';
import type { AgentEvent, AgentEventOf, ProcessResult, SessionState } from './types.ts';

/**
 * Ties the event's fields to its type, so a handler placed in the wrong row of the table is a type
 * error.
 */
type Reducer<Type extends AgentEvent['type']> = (state: SessionState, event: AgentEventOf<Type>) => ProcessResult;

/**
 * Lets text and tool handlers stay plain functions from state to state. `quiet` adds the empty
 * list of effects and keeps the session's identity, so a handler that returns its input causes no
 * update.
 */
const withoutEffects =
  <Type extends AgentEvent['type']>(
    handler: (state: SessionState, event: AgentEventOf<Type>) => SessionState,
  ): Reducer<Type> =>
  (state, event) =>
    quiet(handler(state, event));

/** Subscribers tell changes by identity: a fresh copy is how they hear of an event that changes no field. */
const copied = ({ session, streaming }: SessionState): ProcessResult => ({
  state: { session: { ...session }, streaming },
  effects: [],
});

/** One row for each event type; a missing one doesn't compile. */
const REDUCERS: { [Type in AgentEvent['type']]: Reducer<Type> } = {
  text_delta: withoutEffects(text.handleTextDelta),
  text_complete: withoutEffects(text.handleTextComplete),
  tool_start: withoutEffects(tool.handleToolStart),
  tool_result: withoutEffects(tool.handleToolResult),
  task_backgrounded: withoutEffects(tool.handleTaskBackgrounded),
  shell_backgrounded: withoutEffects(tool.handleShellBackgrounded),
  task_progress: withoutEffects(tool.handleTaskProgress),
  task_completed: withoutEffects(tool.handleTaskCompleted),
  workflow_agent_completed: quiet,
  source_activated: quiet,

  turn_started: turn.handleTurnStarted,
  complete: turn.handleComplete,
  error: turn.handleError,
  typed_error: turn.handleTypedError,
  status: turn.handleStatus,
  info: turn.handleInfo,
  saved_again: withoutEffects(turn.handleSavedAgain),
  interrupted: turn.handleInterrupted,
  user_message: message.handleUserMessage,
  plan_submitted: message.handlePlanSubmitted,
  auth_request: message.handleAuthRequest,
  auth_completed: message.handleAuthCompleted,
  usage_update: message.handleUsageUpdate,

  title_generated: metadata.handleTitleGenerated,
  title_regenerating: metadata.handleTitleRegenerating,
  async_operation: metadata.handleAsyncOperation,
  working_directory_changed: metadata.handleWorkingDirectoryChanged,
  // The session gets a new identity although the folder stays as it was, so that subscribers hear
  // of the refusal; the toast carries the reason to the user.
  working_directory_error: (state, { error }) => ({
    state: copied(state).state,
    effects: [{ type: 'toast_error', message: error }],
  }),
  permission_mode_changed: metadata.handlePermissionModeChanged,
  permission_request: metadata.handlePermissionRequest,
  permission_answered: quiet,
  credential_request: metadata.handleCredentialRequest,
  session_model_changed: metadata.handleSessionModelChanged,
  connection_changed: metadata.handleConnectionChanged,
  sources_changed: metadata.handleSourcesChanged,
  labels_changed: metadata.handleLabelsChanged,
  project_id_changed: metadata.handleProjectIdChanged,
  folder_id_changed: metadata.handleFolderIdChanged,
  session_status_changed: metadata.handleSessionStatusChanged,
  session_metadata_changed: metadata.handleSessionMetadataChanged,
  session_flagged: metadata.handleSessionFlagged,
  session_unflagged: metadata.handleSessionUnflagged,
  session_archived: metadata.handleSessionArchived,
  session_unarchived: metadata.handleSessionUnarchived,
  name_changed: metadata.handleNameChanged,
  message_annotations_updated: metadata.handleMessageAnnotationsUpdated,
  session_shared: metadata.handleSessionShared,
  session_unshared: metadata.handleSessionUnshared,

  shell_killed: copied,
  question_request: copied,
  question_answered: copied,
};

/**
 * The one way by which pushed events change a session in a window. Touches no store; reads nothing beside its
 * arguments but the clock and the window's message counter. A type from a newer server changes nothing.
 */
export function processEvent(state: SessionState, event: AgentEvent): ProcessResult {
  // `hasOwn` instead of a plain lookup: a type such as 'constructor' would otherwise find a
  // function on the object's prototype and run it as a reducer.
  const reduce = Object.hasOwn(REDUCERS, event.type) ? (REDUCERS[event.type] as Reducer<typeof event.type>) : copied;
  // TypeScript can't see that the looked-up reducer belongs to this very event, hence `never`.
  return reduce(turn.withoutRetryStatus(state, event), event as never);
}
