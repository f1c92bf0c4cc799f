import { isBrowserToolNameOrAlias } from '@velto/session-tools-core/browser-tool-names';

/** The agents' own tools that change nothing. What a sub-agent or a skill goes on to do is judged call by call. */
const READING_TOOLS: ReadonlySet<string> = new Set(
  [
    'Read Glob Grep Find Ls LSP WebFetch WebSearch',
    'Task Agent TaskOutput TaskStop KillShell',
    'Skill TodoWrite SubmitPlan',
  ]
    .join(' ')
    .split(' '),
);

export const FILE_WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']);

/** A source names its tools as it likes, so a name of ours means nothing behind its prefix. */
export function isHarmlessOwnTool(toolName: string, input: Record<string, unknown>): boolean {
  // An isolated sub-agent gets a branch and a work tree of its own.
  if (READING_TOOLS.has(toolName)) return !input.isolation;
  const name = toolName.replace(/^(?:mcp__)?session__/, '');
  return !name.includes('__') && isBrowserToolNameOrAlias(name);
}
