import { BUILT_IN_MCP_SERVERS } from './built-in-servers.ts';
import { getPermissionModeDiagnostics } from './mode-manager.ts';
import { PERMISSION_MODE_CONFIG } from './mode-types.ts';
import type { PermissionManager } from './permission-manager.ts';
import type { AskModePrompt, PreToolUseCheckResult, PreToolUseContext } from './pre-tool-use-types.ts';

export type * from './pre-tool-use-types.ts';

export const FILE_WRITE_TOOLS: ReadonlySet<string> = new Set(['Write', 'Edit', 'MultiEdit', 'NotebookEdit']);
const READING_TOOLS: ReadonlySet<string> = new Set([
  'Read', 'Glob', 'Grep', 'Task', 'TaskOutput', 'WebFetch', 'WebSearch', 'TodoWrite', 'SubmitPlan', 'Skill',
]); // prettier-ignore

const isBuiltInMcpTool = (toolName: string) => BUILT_IN_MCP_SERVERS.has(toolName.split('__')[1] ?? '');
const text = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** Decides about one tool call; it asks nobody and runs nothing. */
export function runPreToolUseChecks(context: PreToolUseContext): PreToolUseCheckResult {
  const { toolName, input, sessionId } = context;
  const mode = getPermissionModeDiagnostics(sessionId).permissionMode;
  if (mode === 'safe' && !READING_TOOLS.has(toolName) && !isBuiltInMcpTool(toolName)) {
    const { displayName } = PERMISSION_MODE_CONFIG.safe;
    const reason = `${toolName} is blocked in ${displayName}. Switch to Ask or Allow All mode (SHIFT+TAB) to use this tool.`;
    return { type: 'block', reason: withPermissionModeContext(reason, sessionId) };
  }
  const stripped = stripToolMetadata(input);
  if (mode === 'ask') {
    const prompt = shouldPromptInAskMode(toolName, input, context.permissionManager);
    if (prompt) return { type: 'prompt', ...prompt, ...(stripped.modified ? { modifiedInput: stripped.input } : {}) };
  }
  return stripped.modified ? { type: 'modify', input: stripped.input } : { type: 'allow' };
}

export function shouldPromptInAskMode(
  toolName: string,
  input: Record<string, unknown>,
  permissionManager: PermissionManager,
): AskModePrompt | undefined {
  if (FILE_WRITE_TOOLS.has(toolName)) {
    if (permissionManager.isCommandWhitelisted(toolName)) return undefined;
    const path = text(input.file_path) ?? text(input.notebook_path) ?? 'unknown';
    return { promptType: 'file_write', description: `${toolName}: ${path}`, command: path };
  }
  if (toolName === 'Bash') {
    const command = text(input.command) ?? '';
    return { promptType: 'bash', description: `Execute: ${command}`, command };
  }
  if (!toolName.startsWith('mcp__') || isBuiltInMcpTool(toolName) || permissionManager.isCommandWhitelisted(toolName)) {
    return undefined;
  }
  const name = toolName.slice('mcp__'.length).replaceAll('__', '/');
  return { promptType: 'mcp_mutation', description: `MCP: ${name}`, command: toolName };
}

/** The model explains its call in two keys of its own, which no tool knows. */
export function stripToolMetadata(input: Record<string, unknown>) {
  if (!('_intent' in input) && !('_displayName' in input)) return { modified: false, input };
  const { _intent, _displayName, ...rest } = input;
  return { modified: true, input: rest };
}

export function withPermissionModeContext(reason: string, sessionId: string): string {
  if (reason.includes('Effective mode:')) return reason;
  const mode = getPermissionModeDiagnostics(sessionId);
  return [
    reason,
    '',
    `Effective mode: ${PERMISSION_MODE_CONFIG[mode.permissionMode].displayName}`,
    `Last mode change: ${mode.lastChangedBy} at ${mode.lastChangedAt} (modeVersion=${mode.modeVersion})`,
  ].join('\n');
}

/** The answer to a hook for every block; backends translate it for their SDK. */
export const blockWithReason = (reason: string) => ({
  continue: false as const,
  decision: 'block' as const,
  reason: `[ERROR] ${reason}`,
});
