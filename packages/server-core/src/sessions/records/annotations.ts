/*
 * Works out changes to the annotations on a message and applies them, and also replaces a
 * message's text. The add, update and remove functions leave the message alone: each returns
 * either a complete new list or the reason for a refusal. `changeAnnotations` looks up the
 * session, has its history loaded, and runs the `change` callback to get such an outcome. Only an
 * accepted list is put on the message, announced to the windows and then saved.
 * `updateMessageContent` takes the same path to its message, but logs a refusal where
 * `changeAnnotations` throws it.
 */
import { isAnnotation, type AnnotationV1, type Message } from '@velto/core/index';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import type { SessionRecords } from './records.ts';

const MAX_ANNOTATIONS_PER_MESSAGE = 200;
const MAX_ANNOTATION_JSON_BYTES = 32 * 1024;

type Outcome = { annotations: AnnotationV1[] } | { refusal: string };

/**
 * Counts UTF-8 bytes of the JSON, not characters: an "é" in a note takes two.
 */
const sizeOf = (annotation: AnnotationV1) => Buffer.byteLength(JSON.stringify(annotation), 'utf8');
const tooLarge = (size: number) => `payload too large (${size} bytes > ${MAX_ANNOTATION_JSON_BYTES})`;

export function addAnnotation(message: Message, sessionId: string, annotation: AnnotationV1): Outcome {
  const { id } = message;
  const existing = message.annotations ?? [];
  if (!annotation?.id || !isAnnotation(annotation)) return { refusal: `invalid annotation payload for message ${id}` };
  const given = annotation.target.source?.messageId;
  if (given !== id) return { refusal: `target source.messageId mismatch (${given} !== ${id})` };
  // The session id is set here whatever the sender gave, while a wrong message id has already been
  // refused.
  const source = { ...annotation.target.source, sessionId, messageId: id };
  const stored: AnnotationV1 = { ...annotation, schemaVersion: 1, target: { ...annotation.target, source } };
  // Measured after the ids are filled in, since this is the form that is kept. Exactly 32768 bytes
  // still pass.
  const size = sizeOf(stored);
  if (size > MAX_ANNOTATION_JSON_BYTES) return { refusal: `${tooLarge(size)} on message ${id}` };
  if (existing.some((entry) => entry.id === stored.id)) {
    return { refusal: `duplicate annotation id ${stored.id} on message ${id}` };
  }
  if (existing.length >= MAX_ANNOTATIONS_PER_MESSAGE) {
    return { refusal: `per-message limit reached (${MAX_ANNOTATIONS_PER_MESSAGE}) on message ${id}` };
  }
  return { annotations: [...existing, stored] };
}

export function updateAnnotation(
  message: Message,
  sessionId: string,
  annotationId: string,
  patch: Partial<AnnotationV1>,
): Outcome {
  const existing = message.annotations ?? [];
  const index = existing.findIndex(({ id }) => id === annotationId);
  const old = existing[index];
  // For an unknown id `index` is -1, and reading that place gives undefined, so this also guards
  // the `with` call below.
  if (!old) return { refusal: `annotation ${annotationId} not found on message ${message.id}` };
  const given = patch.target?.source?.messageId;
  // Unlike when adding, a patch may leave the message id out.
  if (given !== undefined && given !== message.id) {
    return { refusal: `target source.messageId mismatch in patch (${given} !== ${message.id})` };
  }
  // Absent selectors keep the old ones; an empty list would replace them and leave the note
  // pointing at nothing.
  if (Array.isArray(patch.target?.selectors) && !patch.target.selectors.length) {
    return { refusal: `empty selectors patch for annotation ${annotationId} on message ${message.id}` };
  }
  const source = { ...old.target.source, ...patch.target?.source, sessionId, messageId: message.id };
  // Later entries win, so a patch can't alter the id or schema version. The target is merged one
  // level deep: a patch with only `selectors` replaces that whole list and keeps the other target
  // fields.
  const next: AnnotationV1 = {
    ...old,
    ...patch,
    id: old.id,
    schemaVersion: old.schemaVersion,
    target: { ...old.target, ...patch.target, source },
    updatedAt: Date.now(),
  };
  const size = sizeOf(next);
  if (size > MAX_ANNOTATION_JSON_BYTES) {
    return { refusal: `${tooLarge(size)} for annotation ${annotationId} on message ${message.id}` };
  }
  // `with` copies the list, so the note keeps its position and the message its old list until the
  // caller assigns the new one.
  return { annotations: existing.with(index, next) };
}

export function removeAnnotation(message: Message, annotationId: string): Outcome {
  const existing = message.annotations ?? [];
  const annotations = existing.filter(({ id }) => id !== annotationId);
  // An equal length means that no entry had this id.
  if (annotations.length < existing.length) return { annotations };
  return { refusal: `annotation ${annotationId} not found on message ${message.id}` };
}

export async function updateMessageContent(
  engine: SessionRecords,
  sessionId: string,
  messageId: string,
  content: string,
): Promise<void> {
  const refuse = (reason: string) => sessionLogger().warn(`Cannot update message: ${reason}`);
  const session = engine.sessions.get(sessionId);
  if (!session) return refuse(`session ${sessionId} not found`);
  // Must come before the search, because loading can put another array in `session.messages`.
  engine.history.ensureLoaded(session);
  const message = session.messages.find(({ id }) => id === messageId);
  if (!message) return refuse(`message ${messageId} not found in session ${sessionId}`);
  message.content = content;
  await engine.history.save(session);
}

/** Changes the notes on one message; a refusal is thrown, so that the writer keeps the note. */
export async function changeAnnotations(
  engine: SessionRecords,
  sessionId: string,
  messageId: string,
  verb: 'add' | 'update' | 'remove',
  change: (message: Message, session: ManagedSession) => Outcome,
): Promise<void> {
  // Always throws; the `return` at each call lets TypeScript rule out the missing session, message
  // or list afterwards.
  const refuse = (reason: string) => {
    throw new Error(`Cannot ${verb} annotation: ${reason}`);
  };
  const session = engine.sessions.get(sessionId);
  if (!session) return refuse(`session ${sessionId} not found`);
  engine.history.ensureLoaded(session);
  const message = session.messages.find(({ id }) => id === messageId);
  if (!message) return refuse(`message ${messageId} not found in session ${sessionId}`);
  const outcome = change(message, session);
  if ('refusal' in outcome) return refuse(outcome.refusal);
  message.annotations = outcome.annotations;
  engine.events.emit(session, 'message_annotations_updated', { messageId, annotations: outcome.annotations });
  await engine.history.save(session);
}
