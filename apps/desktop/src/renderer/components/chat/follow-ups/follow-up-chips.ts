import type { FollowUpInputItem, FollowUpProps } from '../../chat-input/composer/composer-props.ts';
import { truncateForChipTooltip } from './follow-ups.ts';
import type { useFollowUps } from './use-follow-ups.ts';

const TOOLTIP_LENGTH = 260;

/** The waiting notes as the composer shows them. The number leads to the passage, the text opens the note. */
export function followUpChips({ pending, show }: ReturnType<typeof useFollowUps>): FollowUpProps {
  const showing = (opensNote: boolean) => (item: FollowUpInputItem) => {
    const followUp = pending.find(({ annotationId }) => annotationId === item.annotationId);
    if (followUp) show(followUp, opensNote);
  };
  return {
    followUpItems: pending.map(({ messageId, annotationId, note, selectedText }) => ({
      id: annotationId,
      messageId,
      annotationId,
      noteLabel: note,
      selectedText: truncateForChipTooltip(selectedText, TOOLTIP_LENGTH),
    })),
    onFollowUpClick: showing(true),
    onFollowUpIndexClick: showing(false),
  };
}
