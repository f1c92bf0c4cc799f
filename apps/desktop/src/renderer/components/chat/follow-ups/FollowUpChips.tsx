/*
 * Lists the waiting follow-ups as numbered chips, with one button that sends them all. Each chip
 * has two click targets that call the same onShow and differ only in its flag. Nothing is stored
 * here: the parent owns the list, and an empty one draws nothing.
 */
import { Hint } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';
import { truncateForChipTooltip, type PendingFollowUpAnnotation } from './follow-ups.ts';

/**
 * Caps the passage in the tooltip; the note in the chip is cut by its width instead.
 */
const TOOLTIP_LENGTH = 260;

interface FollowUpChipsProps {
  /**
   * The order gives the numbers, counted from 1, so taking out the first of three turns 2 and 3
   * into 1 and 2.
   */
  followUps: PendingFollowUpAnnotation[];
  onShow: (followUp: PendingFollowUpAnnotation, opensNote: boolean) => void;
  onSend: () => void;
}

/** The notes that go out with the next message. The number leads to the passage, the text opens the note. */
export function FollowUpChips({ followUps, onShow, onSend }: FollowUpChipsProps) {
  const { t } = useTranslation();
  if (followUps.length === 0) return null;
  return (
    <div
      role="group"
      aria-label={t('annotation.pending')}
      className="mb-1 flex max-h-24 flex-wrap items-center gap-1.5 overflow-y-auto"
    >
      {followUps.map((followUp, index) => (
        <span key={followUp.annotationId} className="bg-accent/10 flex h-7 overflow-hidden rounded-md text-sm">
          <Hint label={truncateForChipTooltip(followUp.selectedText, TOOLTIP_LENGTH)}>
            <button
              type="button"
              className="text-accent-ink hover:bg-accent/15 tabular px-2 font-semibold"
              onClick={() => onShow(followUp, false)}
            >
              {index + 1}
            </button>
          </Hint>
          <button
            type="button"
            className="hover:bg-accent/15 max-w-56 truncate pr-2.5 pl-1"
            onClick={() => onShow(followUp, true)}
          >
            {followUp.note}
          </button>
        </span>
      ))}
      <Button size="sm" variant="ghost" onClick={onSend}>
        {t('annotation.sendNow')}
      </Button>
    </div>
  );
}
