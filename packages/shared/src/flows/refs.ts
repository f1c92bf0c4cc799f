/*
 * Lets flow templates use the reference code of tasks. The text is rewritten to the `nodes.`
 * spelling before it is read or filled in, and step outputs are handed over as node outputs.
 */
import {
  extractRefs,
  interpolateRefs,
  type InterpolateOptions,
  type NodeOutput,
  type Ref,
  type RefContext,
  type Values,
} from '../tasks/refs.ts';

export interface FlowRefContext {
  stepOutputs: Record<string, NodeOutput>;
  params?: Values;
}

/** Flows write "steps." where tasks write "nodes.", and accept both. */
export const canonicalizeRefs = (text: string): string => text.replace(/(\$\{\s*)steps\./g, '$1nodes.');

export const extractFlowRefs = (text: string | undefined): Ref[] => extractRefs(canonicalizeRefs(text ?? ''));

export const stepsSpelledIds = (template: string): Set<string> =>
  new Set([...template.matchAll(/\$\{\s*steps\.([a-z0-9][a-z0-9-]*)/g)].map((match) => match[1]!));

export const toTaskContext = ({ stepOutputs, params }: FlowRefContext): RefContext => ({
  nodeOutputs: stepOutputs,
  ...(params && { params }),
});

/** A reference that cannot be resolved stays in the form that its author used. */
export function interpolateFlowRefs(template: string, context: FlowRefContext, options?: InterpolateOptions): string {
  // Has to come from the template as written, since the rewriting leaves no `steps.` to find. It
  // goes by id: if a text has both spellings for step `a`, its unresolved references all come out
  // with `steps.`.
  const spelled = stepsSpelledIds(template);
  const asWritten = (ref: Ref) =>
    ref.kind === 'node' && spelled.has(ref.nodeId) ? ref.raw.replace('nodes.', 'steps.') : ref.raw;
  // A caller's own `onMissing` replaces this and gets references in the `nodes.` form.
  const onMissing = options?.onMissing ?? asWritten;
  return interpolateRefs(canonicalizeRefs(template), toTaskContext(context), { onMissing });
}
