/*
 * Finds out whether a failed tool result was due to a source that is configured but not active,
 * and returns that source with the tool's name and input.
 */
import type { AgentEvent } from '../../backend/events.ts';
import type { ToolIndex } from '../../backend/tool-matching.ts';
import {
  namedMissingTool,
  quotedMissingTool,
  sourceSlugOfTool,
  type SourceManager,
} from '../../managers/source-manager.ts';

export interface InactiveSourceToolError {
  sourceSlug: string;
  toolName: string;
  input: Record<string, unknown>;
}

/** A failed call whose tool belongs to a source that exists but isn't running. */
export function detectInactiveSourceToolError(
  event: AgentEvent,
  toolIndex: ToolIndex,
  sources: SourceManager,
): InactiveSourceToolError | null {
  if (event.type !== 'tool_result' || !event.isError) return null;
  // The name in the error text goes before the one recorded for the call's id, which serves when
  // the text names none.
  const toolName =
    namedMissingTool(event.result) ?? quotedMissingTool(event.result) ?? toolIndex.getName(event.toolUseId);
  const sourceSlug = sourceSlugOfTool(toolName);
  if (!toolName || !sourceSlug || sources.isSourceActive(sourceSlug)) return null;
  // A slug that no configured source bears gives null, as there would be nothing to activate.
  if (!sources.getAllSources().some(({ config }) => config.slug === sourceSlug)) return null;
  return { sourceSlug, toolName, input: toolIndex.getInput(event.toolUseId) ?? {} };
}
