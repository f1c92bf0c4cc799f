/*
 * Turns events about a session's properties, as opposed to its conversation, into a new state and
 * a list of effects. Most handlers are made by one of two factories: `setting` copies the session
 * with some fields replaced and has no effects, `asking` returns the very same state with one
 * effect for the window. Two are written out, because one needs both a change and an effect and
 * the other reaches into the messages. None of them alters the state it is given, and the
 * streaming text passes through untouched.
 */
import type { Session } from '../../shared/types.ts';
import { mapMessages } from './helpers.ts';
import type { AgentEvent, AgentEventOf, Effect, ProcessResult, SessionState } from './types.ts';

type Handler<Type extends AgentEvent['type']> = (state: SessionState, event: AgentEventOf<Type>) => ProcessResult;

/** A handler that only sets fields of the session. */
const setting =
  <Type extends AgentEvent['type']>(changes: (event: AgentEventOf<Type>) => Partial<Session>): Handler<Type> =>
  ({ session, streaming }, event) => ({
    state: { session: { ...session, ...changes(event) }, streaming },
    effects: [],
  });

/** A handler that leaves the session alone and asks the window for something. */
const asking =
  <Type extends AgentEvent['type']>(effect: (event: AgentEventOf<Type>) => Effect): Handler<Type> =>
  (state, event) => ({ state, effects: [effect(event)] });

/**
 * The arrival of a title also ends the regenerating, so no second event is needed to clear that
 * flag.
 */
export const handleTitleGenerated = setting<'title_generated'>(({ title }) => ({
  name: title,
  isRegeneratingTitle: false,
}));
export const handleTitleRegenerating = setting<'title_regenerating'>(({ isRegenerating }) => ({
  isRegeneratingTitle: isRegenerating,
}));
export const handleAsyncOperation = setting<'async_operation'>(({ isOngoing }) => ({
  isAsyncOperationOngoing: isOngoing,
}));
export const handleWorkingDirectoryChanged = setting<'working_directory_changed'>(({ workingDirectory }) => ({
  workingDirectory,
}));
/**
 * The event says null for no model, while the session leaves the field undefined.
 */
export const handleSessionModelChanged = setting<'session_model_changed'>(({ model }) => ({
  model: model ?? undefined,
}));
/**
 * An event that doesn't mention branching leaves the known value standing; spreading the key with
 * undefined would wipe it.
 */
export const handleConnectionChanged = setting<'connection_changed'>(({ connectionSlug, supportsBranching }) => ({
  llmConnection: connectionSlug,
  ...(supportsBranching !== undefined && { supportsBranching }),
}));
export const handleSourcesChanged = setting<'sources_changed'>(({ enabledSourceSlugs }) => ({ enabledSourceSlugs }));
export const handleLabelsChanged = setting<'labels_changed'>(({ labels }) => ({ labels }));
export const handleProjectIdChanged = setting<'project_id_changed'>(({ projectId }) => ({
  projectId: projectId ?? undefined,
}));
export const handleFolderIdChanged = setting<'folder_id_changed'>(({ folderId }) => ({
  folderId: folderId ?? undefined,
}));
export const handleSessionStatusChanged = setting<'session_status_changed'>(({ sessionStatus }) => ({ sessionStatus }));
export const handleSessionMetadataChanged: Handler<'session_metadata_changed'> = (state, event) => {
  // A null in the event clears its field: `{ projectId: null, name: "A" }` becomes an undefined
  // `projectId` and the name "A". False, 0 and an empty string pass as they are, and fields that
  // the event leaves out keep their value.
  const values = Object.entries(event.changes).map(([field, value]) => [field, value ?? undefined]);
  const changes: Partial<Session> = Object.fromEntries(values);
  // The one field here that the window must also hear of; when it is cleared or not mentioned
  // there is no effect.
  const { thinkingLevel } = changes;
  return {
    state: { ...state, session: { ...state.session, ...changes } },
    effects: thinkingLevel ? [{ type: 'thinking_level_changed', thinkingLevel }] : [],
  };
};
export const handleSessionFlagged = setting<'session_flagged'>(() => ({ isFlagged: true }));
export const handleSessionUnflagged = setting<'session_unflagged'>(() => ({ isFlagged: false }));
/**
 * Takes the time from this window's clock, at the moment the event is handled.
 */
export const handleSessionArchived = setting<'session_archived'>(() => ({ isArchived: true, archivedAt: Date.now() }));
export const handleSessionUnarchived = setting<'session_unarchived'>(() => ({
  isArchived: false,
  archivedAt: undefined,
}));
export const handleNameChanged = setting<'name_changed'>(({ name }) => ({ name }));
/**
 * Replaces all three together: an event without `sharedMessageIds` clears those of an earlier
 * share.
 */
export const handleSessionShared = setting<'session_shared'>(({ sharedUrl, shareMode, sharedMessageIds }) => ({
  sharedUrl,
  shareMode,
  sharedMessageIds,
}));
/**
 * Clears `sharedId` as well, which the event for sharing doesn't set.
 */
export const handleSessionUnshared = setting<'session_unshared'>(() => ({
  sharedUrl: undefined,
  sharedId: undefined,
  shareMode: undefined,
  sharedMessageIds: undefined,
}));

export const handleMessageAnnotationsUpdated: Handler<'message_annotations_updated'> = (state, event) => {
  // When no message has this id, `mapMessages` gives back the same list, so whatever compares
  // lists by identity sees no change.
  const messages = mapMessages(state.session.messages, ({ id }) =>
    id === event.messageId ? { annotations: event.annotations } : null,
  );
  return { state: { ...state, session: { ...state.session, messages } }, effects: [] };
};

/**
 * The mode isn't written into the session here; the effect carries it, with its version and time,
 * to whoever handles effects.
 */
export const handlePermissionModeChanged = asking<'permission_mode_changed'>((event) => ({
  type: 'permission_mode_changed',
  sessionId: event.sessionId,
  permissionMode: event.permissionMode,
  previousPermissionMode: event.previousPermissionMode,
  transitionDisplay: event.transitionDisplay,
  modeVersion: event.modeVersion,
  changedAt: event.changedAt,
  changedBy: event.changedBy,
}));
export const handlePermissionRequest = asking<'permission_request'>(({ request }) => ({
  type: 'permission_request',
  request,
}));
export const handleCredentialRequest = asking<'credential_request'>(({ request }) => ({
  type: 'credential_request',
  request,
}));
