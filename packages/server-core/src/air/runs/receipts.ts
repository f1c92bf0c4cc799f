/*
 * Sums up one run from the tool calls among its messages: which connectors and commands it used,
 * what it made and what its tools cost. Messages without a tool name are ignored, and a field with
 * nothing to report is undefined instead of an empty list or a zero.
 */
import type { Message } from '@velto/core/index';
import { resolvePricingResult, toolCallCostForWorkspace, type PriceList } from '@velto/shared/air/pricing/index';
import { cliMarkersForCommand, sleeveMarkerForTool, type AirBlock } from '@velto/shared/air/spec';
import { madeInRun, type EntitySnapshot } from '../made-entities.ts';

export interface Receipts extends Pick<AirBlock, 'made' | 'usedSources'> {
  toolCostUsd?: number;
}

function markersOf({ toolName = '', toolInput }: Message): string[] {
  // Tool input has no fixed shape, so a command counts only if it is a string.
  const command = typeof toolInput?.command === 'string' ? toolInput.command : undefined;
  return [sleeveMarkerForTool(toolName) ?? [], cliMarkersForCommand(command)].flat();
}

/** What the messages of one run reached for, made and cost. */
export function receiptsOf(
  messages: Message[],
  { root, sessionId, before, prices }: { root: string; sessionId: string; before: EntitySnapshot; prices: PriceList },
): Receipts {
  const calls = messages.filter(({ toolName }) => toolName);
  if (calls.length === 0) return {};
  const costOf = toolCallCostForWorkspace(root, prices);
  const costs = calls.map((call) =>
    costOf({ ...call, toolResult: resolvePricingResult(root, sessionId, call.toolResult) }),
  );
  // Two calls of git and one of paint give two entries, in the order of first use.
  const usedSources = [...new Set(calls.flatMap(markersOf))];
  const made = madeInRun(root, before, calls);
  return {
    usedSources: usedSources.length > 0 ? usedSources : undefined,
    made: made.length > 0 ? made : undefined,
    toolCostUsd: costs.reduce((sum, cost) => sum + cost, 0) || undefined,
  };
}
