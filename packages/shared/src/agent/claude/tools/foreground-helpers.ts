import { isParentTaskTool } from '@velto/core/tool-names';
import { goesOnInShell } from '../../backend/background-detection.ts';
import { toolResultText } from '../../backend/tool-content.ts';
import { blockWithReason } from '../../pre-tool-use.ts';
import type { PostToolBatchToolCall, PreToolUseInput, ToolHookResult } from '../sdk-types.ts';

const NO_WORKFLOW =
  'A workflow reports after this turn, but the answer of this turn is handed on as your result. Use sub-agents or do the work yourself.';

const COMMAND_GOES_ON =
  "You will not hear of the end of the command in the background: this turn's answer is handed on as your result. If that needs the command to be done, wait for it before you answer.";

/**
 * For a turn whose answer a run hands on. A sub-agent works in the background unless told otherwise, and the run would
 * go on with "I have started a helper" while the helper is still changing files.
 */
export function keepHelpersInTurn(call: PreToolUseInput, decision: ToolHookResult): ToolHookResult {
  if (!decision.continue) return decision;
  if (call.tool_name === 'Workflow') return blockWithReason(NO_WORKFLOW);
  if (!isParentTaskTool(call.tool_name)) return decision;
  const input = decision.hookSpecificOutput?.updatedInput ?? (call.tool_input as object);
  const updatedInput = { ...input, run_in_background: false };
  return {
    ...decision,
    hookSpecificOutput: { ...decision.hookSpecificOutput, hookEventName: 'PreToolUse', updatedInput },
  };
}

/** The SDK promises the model to tell it, and it would end the turn to wait for that. A server may well go on. */
export const noteOnCommands = (calls: readonly PostToolBatchToolCall[]): string | undefined =>
  calls.some(({ tool_name: name, tool_response: result }) => name === 'Bash' && goesOnInShell(toolResultText(result)))
    ? COMMAND_GOES_ON
    : undefined;
