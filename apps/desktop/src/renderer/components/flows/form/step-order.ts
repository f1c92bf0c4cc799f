import type { GraphRow } from '../../../lib/step-graph.ts';

export type RunShape = 'sequence' | 'parallel' | 'custom';

export function runShapeOf(steps: readonly GraphRow[]): RunShape {
  if (steps.length > 1 && steps.every(({ dependsOn }) => dependsOn.length === 0)) return 'parallel';
  const isChain = steps.every(({ dependsOn }, index) => dependsOn.join() === (steps[index - 1]?.uid ?? ''));
  return isChain ? 'sequence' : 'custom';
}

/** Each step waits for the one above it, and for no other. */
export const chainSteps = <Step extends GraphRow>(steps: readonly Step[]): Step[] =>
  steps.map((step, index) => ({ ...step, dependsOn: index > 0 ? [steps[index - 1]!.uid] : [] }));

/** In a chain a moved step runs at its new place; in any other shape only the list changes. */
export const applyOrder = <Step extends GraphRow>(before: readonly Step[], moved: Step[]): Step[] =>
  runShapeOf(before) === 'sequence' ? chainSteps(moved) : moved;

/** The groups of steps that can run side by side, the earliest first. */
export function dependencyLayers<Step extends GraphRow>(steps: readonly Step[]): Step[][] {
  const edges = new Map(steps.map(({ uid, dependsOn }) => [uid, dependsOn]));
  const levels = new Map<string, number>();
  const levelOf = (uid: string): number => {
    if (!levels.has(uid)) {
      // What a loop finds when it comes back here.
      levels.set(uid, 0);
      levels.set(uid, Math.max(-1, ...(edges.get(uid) ?? []).map(levelOf)) + 1);
    }
    return levels.get(uid)!;
  };
  const layers = Map.groupBy(steps, ({ uid }) => levelOf(uid));
  return [...layers].toSorted(([a], [b]) => a - b).map(([, layer]) => layer);
}
