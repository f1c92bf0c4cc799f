/*
 * Defines the shape of a flow and turns raw input into a typed spec. The schemas fill in defaults
 * and refuse what is wrong within one field, one param or the list of step ids; checks that need
 * the graph or the references are left to the validation that calls the parser. The types are
 * inferred from the schemas' output, so they describe a spec after its defaults are in. The
 * helpers at the end give that validation the declared outputs, the references and the order of
 * the steps.
 */
import { z } from 'zod';
import { say } from '../i18n/say.ts';
import { buildEdges, type Edges } from '../tasks/graph.ts';
import { inputSource, type Ref } from '../tasks/refs.ts';
import {
  identifierSchema,
  InputRefSchema,
  NODE_KINDS,
  PARAM_TYPES,
  RETRY_WHEN,
  RetrySchema,
  slugSchema,
  TaskDefaultsSchema,
} from '../tasks/spec.ts';
import { TRIGGER_RULES } from '../tasks/triggers.ts';
import { cutName } from '../utils/read-name.ts';
import { extractFlowRefs } from './refs.ts';

export const FLOW_FILE = 'flow.yaml';
/**
 * The schema doesn't enforce these. A flow of 49 steps parses, and validation then reports it.
 */
export const FLOW_CAPS = { maxSteps: 48, maxDepth: 24, maxWidth: 24, maxParams: 24, maxOutputs: 24 } as const;

const text = z.string();
const texts = z.array(text);

/**
 * Spread into params, step outputs and flow outputs alike, so a change here reaches all three. A
 * field declared without a type comes out as a string.
 */
const typed = {
  type: z.enum(PARAM_TYPES).default('string'),
  required: z.boolean().optional(),
  enum: texts.optional(),
  description: text.optional(),
};

/**
 * A required param with a default is refused, since the default would mean it is never missing. An
 * optional one may have either.
 */
const FlowParamSchema = z
  .object({ name: identifierSchema('param name'), ...typed, default: z.unknown().optional() })
  .refine((param) => !param.required || param.default === undefined, {
    path: ['default'],
    message: say('engine.check.requiredWithDefault').words,
  });

/**
 * The name has to fit into a reference as a field: "total-cost" passes, "total cost" doesn't.
 */
const StepOutputSchema = z.object({
  name: text.regex(/^[\w-]+$/, say('engine.check.outputName').words),
  ...typed,
});

const FlowOutputSchema = z.object({ name: text.min(1), ...typed, from: text });

const FlowStepSchema = z.object({
  id: slugSchema('step id'),
  title: text.overwrite(cutName).optional(),
  prompt: text.regex(/\S/, say('engine.stepNeedsPrompt').words),
  kind: z.enum(NODE_KINDS).optional(),
  ...TaskDefaultsSchema.shape,
  labels: texts.optional(),
  sources: texts.optional(),
  skills: texts.optional(),
  attachments: texts.optional(),
  depends_on: z.array(slugSchema('depends_on entry')).optional(),
  inputs: z.record(text, InputRefSchema).optional(),
  outputs: z.array(StepOutputSchema).optional(),
  when: text.optional(),
  trigger: z.enum(TRIGGER_RULES).optional(),
  /** `backoff` counts seconds, as `timeout` does. */
  retry: RetrySchema.extend({ when: z.enum([...RETRY_WHEN, 'timeout']).optional() }).optional(),
  timeout: z.number().min(0).optional(),
});

export const FlowSpecSchema = z
  .object({
    version: z.literal(1).default(1),
    id: slugSchema('flow id'),
    title: text.min(1).overwrite(cutName),
    description: text,
    revision: z.int().min(0).default(0),
    goal: text.optional(),
    acceptance: texts.optional(),
    result: text.optional(),
    ask: z.boolean().optional(),
    project: text.optional(),
    cwd: text.optional(),
    sources: texts.optional(),
    skills: texts.optional(),
    defaults: TaskDefaultsSchema.optional(),
    params: z.array(FlowParamSchema).optional(),
    outputs: z.array(FlowOutputSchema).optional(),
    steps: z.array(FlowStepSchema).min(1, say('engine.check.noSteps').words),
    concurrency: z.literal('single').optional(),
    retention: z.int().min(0).optional(),
    token_budget: z.number().min(0).optional(),
    max_parallel: z.int().positive().optional(),
  })
  .superRefine(({ steps }, context) => {
    // Later code keys steps by id, where a second one would silently replace the first. For the
    // ids a, b, a the issue lands on index 2, the repeat.
    const seen = new Set<string>();
    for (const [index, { id }] of steps.entries()) {
      if (seen.has(id))
        context.addIssue({
          code: 'custom',
          path: ['steps', index, 'id'],
          message: say('engine.check.duplicateStep', { step: id }).words,
        });
      seen.add(id);
    }
  });

export type FlowSpec = z.output<typeof FlowSpecSchema>;
export type FlowStep = z.output<typeof FlowStepSchema>;
export type FlowParam = z.output<typeof FlowParamSchema>;
export type FlowOutput = z.output<typeof FlowOutputSchema>;
export type StepOutput = z.output<typeof StepOutputSchema>;

export const parseFlowSpec = (raw: unknown) => FlowSpecSchema.safeParse(raw);

/**
 * A step that declares no outputs gives an empty map, so callers can ask for a name without a
 * check.
 */
export const outputsOf = (step: FlowStep): Map<string, StepOutput> =>
  new Map(step.outputs?.map((output) => [output.name, output]));

/**
 * Reads the prompt and the sources of the inputs, but not the `when` guard. A reference in a guard
 * therefore adds no edge to the graph.
 */
export const stepRefs = ({ prompt, inputs = {} }: Partial<FlowStep>): Ref[] =>
  [prompt, ...Object.values(inputs).map(inputSource)].flatMap(extractFlowRefs);

/** Steps that say nothing of their order run one after another. An empty `depends_on` says something. */
export function materializeStepDeps({ steps }: Pick<FlowSpec, 'steps'>): Edges {
  const edges = buildEdges(steps, stepRefs);
  // One step with a `depends_on` or an edge switches the chain off for the whole flow. Steps a, b,
  // c without either become b after a and c after b; give b an empty `depends_on` and no step
  // waits for another.
  if (steps.some(({ id, depends_on }) => depends_on || edges.get(id)!.size > 0)) return edges;
  return new Map(steps.map(({ id }, index) => [id, new Set(index > 0 ? [steps[index - 1]!.id] : [])]));
}
