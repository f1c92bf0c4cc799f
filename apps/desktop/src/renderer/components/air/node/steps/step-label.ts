/*
 * Picks the words that stand for a step. Text steps give their first line; the others go through a
 * chain of choices, from a subagent's own name down to the raw tool name.
 */
import { isParentTaskTool } from '@velto/core/tool-names';
import type { ActivityItem } from '@velto/ui';

export const isSubagent = ({ toolName = '' }: ActivityItem): boolean => isParentTaskTool(toolName);

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

function subagentName({ toolInput = {} }: ActivityItem): string {
  // A specific type wins over the description. With `general-purpose` the description is used, and
  // the type returns only if that is empty.
  const type = textOf(toolInput.subagent_type);
  return type && type !== 'general-purpose' ? type : textOf(toolInput.description) || type;
}

/** Sessions are stored with English names for the agent's own tools, whatever language they are read in. */
const NAME_KEYS: Readonly<Record<string, string>> = {
  'Edit File': 'tool.named.editFile',
  'List Directory': 'tool.named.listDirectory',
  'Read File': 'tool.named.readFile',
  'Run Command': 'tool.named.runCommand',
  'Search Content': 'tool.named.searchContent',
  'Search Files': 'tool.named.searchFiles',
  'Write File': 'tool.named.writeFile',
};

function nameOf({ displayName = '' }: ActivityItem, t: (key: string) => string): string {
  // The own-property check keeps a display name such as `constructor` from finding something
  // inherited. Names outside the table pass through untranslated.
  const key = Object.hasOwn(NAME_KEYS, displayName) && NAME_KEYS[displayName];
  return key ? t(key) : displayName;
}

/** `toolLabel` is the tool's name as people read it. */
export function labelOf(step: ActivityItem, t: (key: string) => string, toolLabel = step.toolName): string {
  if (step.type === 'text') return step.content?.trim().split('\n', 1)[0] ?? '';
  // Joined with `||`, so that an empty string also moves on to the next choice.
  return (isSubagent(step) && subagentName(step)) || step.intent || nameOf(step, t) || toolLabel || '';
}
