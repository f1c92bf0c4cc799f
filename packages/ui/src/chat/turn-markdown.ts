/*
 * Turns a single activity or a whole turn into Markdown, with inputs and outputs in fenced blocks
 * and the answer last. Empty parts are filtered out before joining, so they leave no blank gaps.
 */
import { nameTool } from '@velto/core/tool-names';
import type { ActivityItem, AssistantTurn } from './turns.ts';

/** With a fence longer than any inside, which would end the block early. */
function fenced(text: string, language = ''): string {
  // Starting from 2 gives a fence of at least three backticks; a run of four inside gives five.
  const longest = (text.match(/`+/g) ?? []).reduce((length, run) => Math.max(length, run.length), 2);
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language}\n${text}\n${fence}`;
}

export function formatActivityAsMarkdown(activity: ActivityItem): string {
  const { type, content, error, intent, toolInput, displayName, toolName = '', toolDisplayMeta } = activity;
  if (type === 'text') return content ?? '';
  // An error takes the place of the content, so a call never shows both.
  const output = error ?? content;
  const input = toolInput && fenced(JSON.stringify(toolInput, null, 2), 'json');
  return [`### ${displayName ?? nameTool(toolName, toolDisplayMeta)}`, intent, input, output && fenced(output)]
    .filter(Boolean)
    .join('\n\n');
}

export const formatTurnAsMarkdown = ({
  activities,
  response,
}: Pick<AssistantTurn, 'activities' | 'response'>): string =>
  [...activities.map(formatActivityAsMarkdown), response?.text].filter(Boolean).join('\n\n');
