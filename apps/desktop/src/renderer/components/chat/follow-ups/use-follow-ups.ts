import type { Turn } from '@velto/ui';
import { useMemo } from 'react';
import type { Session } from '../../../../shared/types.ts';
import { getTurnKey, getTurnMessageIds } from '../turn-key.ts';
import { useSteadySession } from '../use-steady.ts';
import type { TurnWindow } from '../use-turn-window.ts';
import { collectPendingFollowUps, type PendingFollowUpAnnotation } from './follow-ups.ts';
import { findPassages, useAnnotations } from './use-annotations.ts';

/** The notes of a chat that wait to be sent, and the way back to their passages. */
export function useFollowUps(session: Session, turns: Turn[], view: TurnWindow) {
  const { id, messages } = useSteadySession(session);
  const { open, setOpen, annotated } = useAnnotations(id, messages, view.content);
  const pending = useMemo(() => collectPendingFollowUps(annotated), [annotated]);
  const show = ({ messageId, annotationId }: PendingFollowUpAnnotation, opensNote: boolean) => {
    const turn = turns.findLast((candidate) => getTurnMessageIds(candidate).includes(messageId));
    if (!turn) return;
    view.reveal(getTurnKey(turn), (element) => {
      const passage = findPassages(element, annotated).find(({ annotation }) => annotation.id === annotationId);
      const annotation = annotated
        .flatMap(({ annotations = [] }) => annotations)
        .find((one) => one.id === annotationId);
      // A note whose passage is gone must still open, or it could never be deleted.
      const whole = new Range();
      whole.selectNodeContents(element);
      if (opensNote && annotation) setOpen(passage ?? { annotation, range: whole });
      return passage?.range;
    });
  };
  return { pending, show, open, close: () => setOpen(undefined) };
}
