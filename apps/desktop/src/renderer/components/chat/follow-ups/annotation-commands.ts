/*
 * Sends changes to a message's annotations as session commands. The three that a user makes
 * directly go through run, which shows a failure and answers with a boolean, while markSent works
 * in the background and only reports errors.
 */
import type { AnnotationV1 } from '@velto/core/index';
import { i18n } from '@velto/shared/i18n/instance';
import type { SessionCommand } from '@velto/shared/protocol/sessions';
import { metaAsSent, metaWithNote } from '@velto/ui';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import type { PendingFollowUpAnnotation } from './follow-ups.ts';
import { failWith } from '../../ui/show-failure.ts';

/**
 * Doesn't reject when the command fails but resolves to false, so callers must check the result to
 * know whether the change was stored.
 */
async function run(sessionId: string, command: SessionCommand, failureTitle: string): Promise<boolean> {
  try {
    await desktopApi().sessionCommand(sessionId, command);
    return true;
  } catch (failure) {
    failWith(failureTitle)(failure);
    return false;
  }
}

export function addAnnotation(sessionId: string, bare: AnnotationV1, note: string): Promise<boolean> {
  // A note of blanks adds no meta and leaves a plain highlight. Otherwise a copy gets the note,
  // and the annotation passed in stays unchanged.
  const annotation = note.trim() ? { ...bare, meta: metaWithNote(bare, note) } : bare;
  const { messageId } = bare.target.source;
  return run(sessionId, { type: 'addAnnotation', messageId, annotation }, i18n.t('toast.couldNotSaveHighlight'));
}

export function changeNote(sessionId: string, annotation: AnnotationV1, note: string): Promise<boolean> {
  const target = { messageId: annotation.target.source.messageId, annotationId: annotation.id };
  const patch = { meta: metaWithNote(annotation, note) };
  return run(sessionId, { type: 'updateAnnotation', ...target, patch }, i18n.t('toast.couldNotUpdateHighlight'));
}

export function removeAnnotation(sessionId: string, { id, target }: AnnotationV1): Promise<boolean> {
  // Without the const assertion, type would widen to string and no longer fit SessionCommand.
  const command = { type: 'removeAnnotation', messageId: target.source.messageId, annotationId: id } as const;
  return run(sessionId, command, i18n.t('toast.couldNotRemoveHighlight'));
}

export function markSent(sessionId: string, followUps: PendingFollowUpAnnotation[]): void {
  // Read once, so all notes of one message carry the same time.
  const now = Date.now();
  for (const { messageId, annotationId, note, meta } of followUps) {
    const patch = { meta: metaAsSent({ meta }, note, now) };
    // Not awaited, and caught one by one: a failed update doesn't keep the others from going out.
    desktopApi()
      .sessionCommand(sessionId, { type: 'updateAnnotation', messageId, annotationId, patch })
      .catch(reportError);
  }
}
