/*
 * Defines with zod what a task file may hold and derives the TypeScript types from the same
 * schemas, so that check and type can't drift apart. `parseTaskSpec` judges structure alone: the
 * form of each field, duplicate node ids and missing prompts. Whether a dependency exists or
 * closes a cycle shows only in the graph, which `materializeDeps` builds from `depends_on` and
 * from the references that `nodeRefs` collects. The small helpers at the end expect parsed nodes,
 * in which `kind` is already filled in.
 */
import { z } from 'zod';
import { say } from '../i18n/say.ts';
import { isRecord } from '../utils/is-record.ts';
import { cutName } from '../utils/read-name.ts';
import { buildEdges, type Edges } from './graph.ts';
import { extractRefs, inputSource, type Ref } from './refs.ts';
import { TRIGGER_RULES } from './triggers.ts';

export const TASK_FILE = 'task.yaml';
/**
 * The schemas below don't apply these limits, so a spec that parses can still exceed them.
 */
export const TASK_CAPS = { maxNodes: 64, maxDepth: 24, maxWidth: 24, maxLoopIterations: 50 } as const;
export const DEFAULT_REPAIR_ATTEMPTS = 3;
export const MAX_REPAIR_ATTEMPTS_CAP = 10;
export const PERMISSION_MODES = ['safe', 'ask', 'allow-all'] as const;
export const NODE_KINDS = [
  'session',
  'orchestrator',
  'route',
  'parallel',
  'map',
  'loop',
  'approval',
  'synthesize',
  'verify',
  'judge',
  'filter',
  'aggregate',
  'finally',
] as const;
export const AGGREGATE_MODES = ['concat', 'vote', 'majority', 'filter', 'synthesize'] as const;
export const PARAM_TYPES = ['string', 'number', 'boolean', 'enum', 'json', 'text'] as const;
export const OUTPUT_KINDS = ['param', 'artifact'] as const;
export const RETRY_WHEN = ['error', 'empty', 'invalid'] as const;
export const CACHE_MODES = ['pure', 'off'] as const;
export const TASK_RUNNERS = ['conduct', 'orchestrate'] as const;
/**
 * The node part of the reference pattern in `refs.ts` has the same form, so each valid node id can
 * be referenced. As "#" is excluded, a replica such as "review#0" can't clash with a node.
 */
export const SLUG_RE = /^[a-z0-9][a-z0-9-]*$/;
export const IDENT_RE = /^[A-Za-z_]\w*$/;

export type NodeKind = (typeof NODE_KINDS)[number];
export type AggregateMode = (typeof AGGREGATE_MODES)[number];

/** Accepted, and run as plain sessions. */
export const DEFERRED_NODE_KINDS: readonly NodeKind[] = ['orchestrator'];

/**
 * The label only serves the message, whose words are fixed when the schema is built, not when a
 * value fails.
 */
export const slugSchema = (label: string) =>
  z.string().regex(SLUG_RE, say('engine.check.notSlug', { field: label }).words);
export const identifierSchema = (label: string) =>
  z.string().regex(IDENT_RE, say('engine.check.notIdentifier', { field: label }).words);

const text = z.string();
const filled = text.min(1);
/**
 * `overwrite` changes the value but leaves a string schema. An empty name is refused by `min(1)`,
 * which comes first.
 */
const name = filled.overwrite(cutName);
const positive = z.number().positive();
const count = z.int().positive();

/**
 * The short form may be an empty string, while `from` may not. `inputSource` reduces both forms to
 * their text.
 */
export const InputRefSchema = z.union([text, z.object({ from: filled, summarize: z.boolean().optional() })]);

export const RetrySchema = z.object({
  limit: z.int().min(0),
  backoff: z.object({ base: positive, factor: positive, max: positive }).partial().optional(),
  when: z.enum(RETRY_WHEN).optional(),
});

export const TaskDefaultsSchema = z
  .object({ model: filled, llmConnection: filled, permissionMode: z.enum(PERMISSION_MODES) })
  .partial();

const TaskParamSchema = z.object({
  name: identifierSchema('param name'),
  type: z.enum(PARAM_TYPES).optional(),
  default: z.unknown().optional(),
  enum: z.array(text).optional(),
});

const OutputDeclSchema = z.object({
  name: identifierSchema('output name'),
  kind: z.enum(OUTPUT_KINDS).optional(),
  type: text.optional(),
  enum: z.array(text).optional(),
});

const LoopSchema = z.object({ until: filled, max: count, else: text.optional(), carry: text.optional() });

/** The kind was once called `type`. */
function withKind(node: unknown): unknown {
  // A `kind` that is present wins over `type`. Anything that can't be converted goes on unchanged,
  // for the schema to report. The copy spares the caller's object, and the left-over `type` is
  // dropped by the object schema, which strips unknown keys.
  if (!isRecord(node) || node.kind !== undefined || typeof node.type !== 'string') return node;
  return { ...node, kind: node.type };
}

export const TaskNodeSchema = z.preprocess(
  withKind,
  z.object({
    id: slugSchema('node id'),
    title: name.optional(),
    prompt: text.optional(),
    kind: z.enum(NODE_KINDS).default('session'),
    ...TaskDefaultsSchema.shape,
    labels: z.array(text).optional(),
    status: text.optional(),
    depends_on: z.array(slugSchema('depends_on entry')).optional(),
    inputs: z.record(text, InputRefSchema).optional(),
    outputs: z.array(OutputDeclSchema).optional(),
    when: text.optional(),
    trigger: z.enum(TRIGGER_RULES).optional(),
    replicas: count.optional(),
    aggregate: z.enum(AGGREGATE_MODES).optional(),
    loop: LoopSchema.optional(),
    for_each: text.optional(),
    max_parallel: count.optional(),
    retry: RetrySchema.optional(),
    timeout: positive.optional(),
    cache: z.enum(CACHE_MODES).optional(),
    approval: z.boolean().optional(),
  }),
);

/**
 * `superRefine` sees the nodes after parsing, so a node written without a kind already counts as a
 * session there.
 */
export const TaskSpecSchema = z
  .object({
    id: slugSchema('task id'),
    title: name,
    goal: filled,
    acceptance_criteria: filled.optional(),
    project: filled.optional(),
    cwd: filled.optional(),
    runner: z.enum(TASK_RUNNERS).default('conduct'),
    sources: z.array(filled).optional(),
    skills: z.array(filled).optional(),
    defaults: TaskDefaultsSchema.optional(),
    params: z.array(TaskParamSchema).optional(),
    token_budget: count.optional(),
    max_parallel: count.optional(),
    max_iterations: z.int().min(0).max(MAX_REPAIR_ATTEMPTS_CAP).optional(),
    nodes: z.array(TaskNodeSchema).min(1, say('engine.check.noNodes').words),
    outputs: z.record(text, text).optional(),
  })
  .superRefine(({ nodes }, context) => {
    const seen = new Set<string>();
    for (const [index, { id, kind, prompt }] of nodes.entries()) {
      const report = (field: string, message: string) =>
        context.addIssue({ code: 'custom', path: ['nodes', index, field], message });
      // Looked up before it is added, so the first of two equal ids passes and the second is
      // reported, at `nodes.1.id` for a, a.
      if (seen.has(id)) report('id', say('engine.check.duplicateNode', { node: id }).words);
      seen.add(id);
      // A prompt of blanks counts as none. Other kinds pass without one here.
      if (kind === 'session' && !prompt?.trim()) {
        report('prompt', say('engine.check.nodeNeedsPrompt', { node: id }).words);
      }
    }
  });

export type TaskNode = z.output<typeof TaskNodeSchema>;
export type TaskSpec = z.output<typeof TaskSpecSchema>;
export type Retry = z.output<typeof RetrySchema>;

export const parseTaskSpec = (raw: unknown) => TaskSpecSchema.safeParse(raw);
export const nodeDeps = (node: { depends_on?: string[] }): string[] => node.depends_on ?? [];
export const nodeTitle = (node: { id: string; title?: string }): string => node.title || node.id;
export const isJoinKind = (kind: NodeKind): boolean => kind === 'parallel' || kind === 'aggregate';
export const fansOut = (node: TaskNode): boolean => Boolean(node.for_each) || (node.replicas ?? 1) > 1;
/**
 * The schema already limits `max_iterations`, but a snapshot read back from a run is not parsed
 * again, hence the second limit. Zero stays zero, a missing value gives 3, and 15 would give 10.
 */
export const maxRepairsOf = (spec: TaskSpec | undefined): number =>
  Math.min(spec?.max_iterations ?? DEFAULT_REPAIR_ATTEMPTS, MAX_REPAIR_ATTEMPTS_CAP);

/**
 * References in `when` and `loop` are not collected, so they add no edge. Repeated ones are kept;
 * the sets in `buildEdges` merge them.
 */
export const nodeRefs = ({ prompt, for_each, inputs = {} }: Partial<TaskNode>): Ref[] =>
  [prompt, for_each, ...Object.values(inputs).map(inputSource)].flatMap(extractRefs);

/**
 * A node with `depends_on: [a]` and `${nodes.c.output}` in its prompt gets the edges a and c,
 * provided that both exist; unknown ids leave no trace here.
 */
export const materializeDeps = (spec: TaskSpec): Edges => buildEdges(spec.nodes, nodeRefs);
