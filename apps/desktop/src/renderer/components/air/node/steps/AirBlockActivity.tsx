/*
 * Renders a block's activities as rows of an icon and one line of text, with a button that unfolds
 * the list when it is longer than three, and a last row that shows work is still going on. Folding
 * drops no data: the open state only decides which slice of the array is mapped.
 */
import { cn } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { CONTROL_MARKS } from '../control-marks.ts';
import type { AirChatTimelineProps } from './AirChatTimeline.tsx';
import { Pulse, StepIcon, StepLine } from './StepLine.tsx';

/**
 * Serves as both threshold and window size: three steps show whole without a button, four show the
 * button and the last three.
 */
const SHOWN_WHILE_FOLDED = 3;
const LINE = 'grid h-6 grid-flow-col grid-cols-[14px_minmax(0,auto)] items-center justify-start gap-2';

/** The steps on a block's card: one line each, folded to the newest. */
export function AirBlockActivity({ activities, running, className }: Omit<AirChatTimelineProps, 'toolCost'>) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Stays below the hooks, because React needs the same hook calls on every render. An empty list
  // shows nothing, even while running.
  if (activities.length === 0) return null;
  return (
    <div className={cn('text-faint text-sm', className)}>
      {activities.length > SHOWN_WHILE_FOLDED && (
        <button
          type="button"
          {...CONTROL_MARKS}
          aria-expanded={isOpen}
          className={cn(LINE, 'hover:text-foreground rounded-sm')}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight aria-hidden className={cn('size-3.5 transition-transform', isOpen && 'rotate-90')} />
          {t('air.block.steps', { count: activities.length })}
        </button>
      )}
      {activities.slice(isOpen ? 0 : -SHOWN_WHILE_FOLDED).map((step) => (
        <div key={step.id} className={LINE}>
          <StepIcon step={step} />
          <StepLine step={step} />
        </div>
      ))}
      {running && (
        <div className={cn(LINE, '*:mx-auto')}>
          <Pulse />
          {t('air.block.thinking')}
        </div>
      )}
    </div>
  );
}
