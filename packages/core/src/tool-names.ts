import type { ToolDisplayMeta } from './message.ts';

/** The agent SDK's sub-agent tool was renamed; stored sessions hold both names. */
export const PARENT_TASK_TOOLS: ReadonlySet<string> = new Set(['Task', 'Agent']);

export function isParentTaskTool(name: string): boolean {
  return PARENT_TASK_TOOLS.has(name);
}

/** `mcp__github__list_issues` reads "list issues". */
function readableToolName(toolName: string): string {
  const own = toolName.startsWith('mcp__') ? toolName.split('__').slice(2).join(' ') || toolName : toolName;
  return own.replaceAll('_', ' ').trim();
}

export const isApiSourceTool = (toolName: string): boolean => /^mcp__.+__api_/.test(toolName);

/** "GitHub: list issues", for a connector that its user has named "GitHub". One for an API has but one tool. */
export const sourceToolName = (toolName: string, source: string): string =>
  toolName.startsWith('mcp__') && !isApiSourceTool(toolName) ? `${source}: ${readableToolName(toolName)}` : source;

/** Where the agent says nothing of a call, reading and deleting would look alike without the tool's own name. */
export function nameTool(toolName: string, meta: ToolDisplayMeta | undefined): string {
  if (!meta) return readableToolName(toolName);
  return meta.category === 'source' ? sourceToolName(toolName, meta.displayName) : meta.displayName;
}
