/** The agent SDK's sub-agent tool was renamed; stored sessions hold both names. */
export const PARENT_TASK_TOOLS: ReadonlySet<string> = new Set(['Task', 'Agent']);

export function isParentTaskTool(name: string): boolean {
  return PARENT_TASK_TOOLS.has(name);
}
