import { useMemo } from 'react';
import type { FollowUpInputItem, FollowUpProps } from '../../chat-input/index.ts';
import { useSteadyCallback } from '../use-steady.ts';
import { truncateForChipTooltip } from './follow-ups.ts';
import type { useFollowUps } from './use-follow-ups.ts';

const TOOLTIP_LENGTH = 260;
const NO_ITEMS: FollowUpInputItem[] = [];

/** The waiting notes as the composer shows them. The number leads to the passage, the text opens the note. */
export function useFollowUpChips({ pending, show }: ReturnType<typeof useFollowUps>): FollowUpProps {
  const showing = (opensNote: boolean) => (item: FollowUpInputItem) => {
    const followUp = pending.find(({ annotationId }) => annotationId === item.annotationId);
    if (followUp) show(followUp, opensNote);
  };
  const followUpItems = useMemo(
    () =>
      pending.map(({ messageId, annotationId, note, selectedText }) => ({
        id: annotationId,
        messageId,
        annotationId,
        noteLabel: note,
        selectedText: truncateForChipTooltip(selectedText, TOOLTIP_LENGTH),
      })),
    [pending],
  );
  return {
    // A new empty list for every message would redraw the composer.
    followUpItems: pending.length > 0 ? followUpItems : NO_ITEMS,
    onFollowUpClick: useSteadyCallback(showing(true)),
    onFollowUpIndexClick: useSteadyCallback(showing(false)),
  };
}
