/*
 * Supplies the parts of a step's row that both the card's list and the timeline use. `StepLine`
 * returns a fragment, so the label and the note become direct children of the caller's row and
 * take part in its layout.
 */
import { ActivityStatusIcon, describeTool, escapeToLine, SetbackNote, type ActivityItem } from '@velto/ui';
import { MessageSquareText } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { labelOf } from './step-label.ts';

export const StepIcon = ({ step }: { step: ActivityItem }) =>
  step.type === 'text' ? (
    <MessageSquareText className="text-ghost size-3.5" strokeWidth={1.75} />
  ) : (
    <ActivityStatusIcon activity={step} />
  );

/** What a step did, on what, and what went wrong, in one line. */
export function StepLine({ step }: { step: ActivityItem }) {
  const { t } = useTranslation();
  const { labelKey, name, target } = describeTool(step);
  // The translated tool name is only the last resort here; `labelOf` prefers a more telling text.
  // The target is dropped when it would repeat the label.
  const label = labelOf(step, t, labelKey ? t(labelKey) : name);
  return (
    <>
      <span className="text-muted min-w-0 truncate">
        {escapeToLine(label)}
        {target && target !== label && (
          <span className="text-faint ml-2 font-mono text-[11.5px]">{escapeToLine(target)}</span>
        )}
      </span>
      <SetbackNote activity={step} />
    </>
  );
}

export const Pulse = () => <span className="bg-accent size-2 rounded-full motion-safe:animate-pulse" />;
