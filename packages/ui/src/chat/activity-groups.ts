import { setbackOf } from './call-outcome.ts';
import type { ActivityItem } from './turns.ts';

type TurnBlock =
  | { type: 'text'; key: string; activity: ActivityItem }
  | { type: 'steps'; key: string; activities: ActivityItem[] };

/**
 * A turn in the order in which it happened: texts, and the runs of calls between them. Texts are keyed by their
 * place, since a text gets a new id when it completes and must not be drawn anew for it.
 */
export function toBlocks(activities: ActivityItem[]): TurnBlock[] {
  const blocks: TurnBlock[] = [];
  for (const activity of activities) {
    if (activity.parentId) continue;
    const last = blocks.at(-1);
    if (activity.type === 'text') blocks.push({ type: 'text', key: `text-${blocks.length}`, activity });
    else if (last?.type === 'steps') last.activities.push(activity);
    else blocks.push({ type: 'steps', key: activity.id, activities: [activity] });
  }
  return blocks;
}

/** Steps of sub-agents by the call that started them. */
export function groupByParent(activities: ActivityItem[]): ReadonlyMap<string, ActivityItem[]> {
  const children = new Map<string, ActivityItem[]>();
  for (const activity of activities) {
    const parent = activity.parentId;
    if (!parent || activity.type !== 'tool') continue;
    const known = children.get(parent);
    if (known) known.push(activity);
    else children.set(parent, [activity]);
  }
  return children;
}

const ROWS_SHOWN = 3;

/**
 * A run of steps takes four lines at most: its last steps, above them one line for all earlier ones. So it stops
 * growing while the agent works, and looks the same when the agent is done.
 */
export function foldSteps(activities: ActivityItem[], isExpanded: boolean) {
  const isFoldable = activities.length > ROWS_SHOWN + 1;
  const cut = isFoldable && !isExpanded ? activities.length - ROWS_SHOWN : 0;
  const earlier = isFoldable ? activities.slice(0, activities.length - ROWS_SHOWN) : [];
  return {
    earlier,
    shown: activities.slice(cut),
    failed: earlier.filter((step) => setbackOf(step) === 'failed').length,
  };
}
