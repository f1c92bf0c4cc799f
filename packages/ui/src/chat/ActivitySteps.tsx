/*
 * Draws a run of tool calls, with the earlier ones behind a button. `foldSteps` decides which rows
 * are shown, and whether the group is open is held by the parent: a click only calls `onToggle`,
 * and the rows change when `isExpanded` comes back changed.
 */
import { ChevronRight } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { foldSteps } from './activity-groups.ts';
import { ActivityRow } from './ActivityRow.tsx';
import type { ActivityItem } from './turns.ts';

interface ActivityStepsProps {
  activities: ActivityItem[];
  stepsByParent: ReadonlyMap<string, ActivityItem[]>;
  isExpanded: boolean;
  onToggle: () => void;
  onOpen?: (activity: ActivityItem) => void;
}

export function ActivitySteps({ activities, stepsByParent, isExpanded, onToggle, onOpen }: ActivityStepsProps) {
  const { t } = useTranslation();
  // `failed` is shown on the button, so failures can be noticed without unfolding. The button
  // depends on `earlier` alone, not on `isExpanded`, and a call without an entry in
  // `stepsByParent` simply gets no sub-steps.
  const { earlier, shown, failed } = foldSteps(activities, isExpanded);
  return (
    <div className="my-2.5">
      {earlier.length > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          className="text-faint hover:text-foreground -mx-1.5 flex h-[26px] items-center gap-2 rounded-sm px-1.5"
          onClick={onToggle}
        >
          <span className="flex w-3.5 justify-center">
            <ChevronRight className={cn('size-3.5 transition-transform duration-150', isExpanded && 'rotate-90')} />
          </span>
          <span className="tabular">{t('turn.earlierSteps', { count: earlier.length })}</span>
          {failed > 0 && <span className="text-destructive-ink">{t('turn.failedSteps', { count: failed })}</span>}
        </button>
      )}
      {shown.map((activity) => (
        <ActivityRow key={activity.id} activity={activity} steps={stepsByParent.get(activity.id)} onOpen={onOpen} />
      ))}
    </div>
  );
}
