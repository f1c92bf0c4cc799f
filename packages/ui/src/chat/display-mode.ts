import type { ActivityItem } from './turns.ts';

export type DisplayMode = 'informative' | 'detailed';

/** Fields that begin with an underscore are ours, and never reach the tool. */
const listInput = (input: Record<string, unknown>): string[] =>
  Object.entries(input)
    .filter(([name]) => !name.startsWith('_'))
    .map(([name, value]) => `${name}: ${JSON.stringify(value)}`);

/** Rewords a call of a source. The agent's own tools read the same in both modes. */
export function inDisplayMode(activity: ActivityItem, mode: DisplayMode): ActivityItem {
  const { toolDisplayMeta: meta, toolName, toolInput = {}, intent } = activity;
  if (meta?.category !== 'source') return activity;
  if (mode === 'informative') return { ...activity, displayName: meta.displayName };
  return { ...activity, displayName: toolName, intent: [intent, ...listInput(toolInput)].filter(Boolean).join(' · ') };
}
