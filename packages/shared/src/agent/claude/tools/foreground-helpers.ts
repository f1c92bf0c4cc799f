import { isParentTaskTool } from '@velto/core/tool-names';
import { blockWithReason } from '../../pre-tool-use.ts';
import type { PreToolUseInput, ToolHookResult } from '../sdk-types.ts';

const NO_WORKFLOW =
  'A workflow reports after this turn, but the answer of this turn is handed on as your result. Use sub-agents or do the work yourself.';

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
