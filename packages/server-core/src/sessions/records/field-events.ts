/*
 * Translates the names of changed session fields into the events that tell windows about them,
 * with values read from the session as it is at that moment. A table gives some fields an event of
 * their own and marks others as told along by a related one; whatever the table lacks is gathered
 * into a single general event at the end.
 */
import type { SessionEventFields, SessionEventType } from '@velto/shared/protocol/sessions';
import type { SessionFields } from '@velto/shared/sessions/types';
import type { ManagedSession } from '../types.ts';

/**
 * A union of pairs, one for each event type, so that a type together with the fields of another
 * does not compile.
 */
type FieldEvent = { [Type in SessionEventType]: [type: Type, fields: SessionEventFields[Type]] }[SessionEventType];

/** The fields with an event of their own; null for those that another event tells along. */
const OWN_EVENTS: { [Field in keyof SessionFields]?: ((session: ManagedSession) => FieldEvent) | null } = {
  labels: ({ labels = [] }) => ['labels_changed', { labels }],
  isFlagged: ({ isFlagged }) => [isFlagged ? 'session_flagged' : 'session_unflagged', {}],
  sessionStatus: ({ sessionStatus = '' }) => ['session_status_changed', { sessionStatus }],
  name: ({ name }) => ['name_changed', { name }],
  // Null stands for a cleared value, since JSON would drop a key that is undefined.
  projectId: ({ projectId = null }) => ['project_id_changed', { projectId }],
  folderId: ({ folderId = null }) => ['folder_id_changed', { folderId }],
  workingDirectory: ({ workingDirectory = '' }) => ['working_directory_changed', { workingDirectory }],
  llmConnection: null,
  model: ({ model = null }) => ['session_model_changed', { model }],
  enabledSourceSlugs: ({ enabledSourceSlugs = [] }) => ['sources_changed', { enabledSourceSlugs }],
  sharedUrl: ({ sharedUrl, shareMode = 'full', sharedMessageIds }) =>
    sharedUrl ? ['session_shared', { sharedUrl, shareMode, sharedMessageIds }] : ['session_unshared', {}],
  sharedId: null,
  shareMode: null,
  sharedMessageIds: null,
  isArchived: ({ isArchived }) => [isArchived ? 'session_archived' : 'session_unarchived', {}],
  archivedAt: null,
  agentWords: null,
};

/** What tells the windows of changed fields. */
export function eventsOf(session: ManagedSession, changed: readonly (keyof SessionFields)[]): FieldEvent[] {
  // Follows the order of the table, not that of `changed`. Null entries add nothing.
  const own = Object.entries(OWN_EVENTS).flatMap(([field, eventOf]) =>
    eventOf && changed.includes(field as keyof SessionFields) ? [eventOf(session)] : [],
  );
  // `in` also finds the null entries, which keeps them out of the general event. With `model`,
  // `llmConnection` and `lastUsedAt` changed, the result is `session_model_changed`, then
  // `session_metadata_changed` with `lastUsedAt` alone.
  const others = changed.filter((field) => !(field in OWN_EVENTS)).map((field) => [field, session[field] ?? null]);
  return others.length ? [...own, ['session_metadata_changed', { changes: Object.fromEntries(others) }]] : own;
}
