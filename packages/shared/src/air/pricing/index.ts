/*
 * Brings together what pricing a tool call needs from the workspace: the flat price set for a
 * connector, the shared price list, and the full text of a result that was moved to a file.
 */
import { readFileSync } from 'node:fs';
import { resolve, sep } from 'node:path';
import { getSessionPath } from '../../sessions/paths.ts';
import { loadAllSources } from '../../sources/storage.ts';
import type { PriceList } from './price-list.ts';
import { computeToolCallCostUsd, type ToolCall } from './tool-cost.ts';

export { PriceList } from './price-list.ts';
export type { ToolCall } from './tool-cost.ts';

function readFlatPrices(root: string): Map<string, number | undefined> {
  try {
    return new Map(loadAllSources(root).map(({ config }) => [config.slug, config.costPerCallUsd]));
  } catch {
    return new Map();
  }
}

/**
 * The flat prices are read once, here, so a later change to a source's config does not reach the
 * returned function. A missing, zero or negative price counts as 0.
 */
export function toolCallCostForWorkspace(root: string, prices: PriceList): (call: ToolCall) => number {
  const flatPrices = readFlatPrices(root);
  return (call) => {
    const [prefix, slug = ''] = call.toolName?.split('__') ?? [];
    const flat = prefix === 'mcp' ? flatPrices.get(slug) : undefined;
    return computeToolCallCostUsd(call, () => prices.getIndex(), typeof flat === 'number' && flat > 0 ? flat : 0);
  };
}

/** A large result is stored as a notice; its figures are in the file that the notice names. */
export function resolvePricingResult(root: string, sessionId: string, toolResult = ''): string {
  const named =
    toolResult.includes('Structured media assets') && /Linked JSON:\s*([^\n"]*_linked\.json)/.exec(toolResult);
  if (!named) return toolResult;
  try {
    const folder = getSessionPath(root, sessionId);
    // `resolve` folds any `..` before the check, and the separator keeps `session-2` from passing
    // as `session`. The replacement is a function so that a `$` in the folder's name is taken
    // literally.
    const path = resolve(
      folder,
      (named[1] ?? '').replace('{{SESSION_PATH}}', () => folder),
    );
    // Any tool can write such a notice.
    return path.startsWith(folder + sep) ? readFileSync(path, 'utf8') : toolResult;
  } catch {
    return toolResult;
  }
}
