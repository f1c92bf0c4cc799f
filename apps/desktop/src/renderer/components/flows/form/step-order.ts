import { canDependOn, type GraphRow } from '../../../lib/step-graph.ts';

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

export const removeStep = <Step extends GraphRow>(steps: readonly Step[], gone: string): Step[] =>
  steps
    .filter(({ uid }) => uid !== gone)
    .map((step) => ({ ...step, dependsOn: step.dependsOn.filter((uid) => uid !== gone) }));

export const dependencyCandidates = <Step extends GraphRow>(steps: readonly Step[], step: Step): Step[] =>
  steps.filter(({ uid }) => !step.dependsOn.includes(uid) && canDependOn(steps, step.uid, uid));
