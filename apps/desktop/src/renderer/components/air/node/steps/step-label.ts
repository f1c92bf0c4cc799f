import { isParentTaskTool } from '@velto/core/tool-names';
import type { ActivityItem } from '@velto/ui';

export const isSubagent = ({ toolName = '' }: ActivityItem): boolean => isParentTaskTool(toolName);

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

function subagentName({ toolInput = {} }: ActivityItem): string {
  const type = textOf(toolInput.subagent_type);
  return type && type !== 'general-purpose' ? type : textOf(toolInput.description) || type;
}

/** `toolLabel` is the tool's name as people read it. */
export function labelOf(step: ActivityItem, toolLabel = step.toolName): string {
  if (step.type === 'text') return step.content?.trim().split('\n', 1)[0] ?? '';
  return (isSubagent(step) && subagentName(step)) || step.intent || step.displayName || toolLabel || '';
}
