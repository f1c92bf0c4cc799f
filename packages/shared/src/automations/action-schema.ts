/*
 * Defines the shapes of automation actions and checks definitions against them.
 * ActionDefinitionSchema is the way in: it first asks only for a type, then looks up the strict
 * schema for that type and parses the action again with it. A type without a schema passes through
 * untouched. The TypeScript types are inferred from the schemas, so a change to a schema changes
 * them too.
 */
import { z } from 'zod';
import { normalizeThinkingLevel, THINKING_LEVEL_IDS } from '../config/models/thinking.ts';
import { parseWith } from './condition-schema.ts';

/**
 * The level "think" is accepted besides the known IDs and normalized while parsing, so the
 * inferred type holds the normalized level and not the text as written.
 */
export const PromptActionSchema = z.object({
  type: z.literal('prompt'),
  prompt: z.string().min(1, 'Prompt cannot be empty'),
  llmConnection: z.string().min(1).optional(),
  model: z.string().min(1).optional(),
  thinkingLevel: z
    .enum([...THINKING_LEVEL_IDS, 'think'])
    .transform((level) => normalizeThinkingLevel(level))
    .optional(),
});

/** A text with a "$" can only be judged once its variables are filled in. */
const isWebhookUrl = (url: string) => url.includes('$') || /^https?:$/.test(URL.parse(url)?.protocol ?? '');

export const WebhookActionSchema = z.object({
  type: z.literal('webhook'),
  url: z
    .string()
    .min(1, { error: 'URL cannot be empty', abort: true })
    .refine(isWebhookUrl, 'URL must be a valid http/https URL or contain $VAR templates'),
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']).optional(),
  headers: z.record(z.string(), z.string()).optional(),
  bodyFormat: z.enum(['json', 'form', 'raw']).optional(),
  body: z.unknown().optional(),
  captureResponse: z.boolean().optional(),
  auth: z
    .discriminatedUnion('type', [
      z.object({ type: z.literal('basic'), username: z.string().min(1), password: z.string() }),
      z.object({ type: z.literal('bearer'), token: z.string().min(1) }),
    ])
    .optional(),
});

/**
 * These texts are also compared by value in NAMED_FAILURES, so schema and set must share the
 * constants.
 */
const NO_FLOW = 'Flow slug cannot be empty';
const NO_CANVAS = 'An air action needs a canvas';
const NO_GROUP = 'An air action needs a group';

/**
 * Parameters are flat: texts, numbers and booleans, with no nested objects or lists. A timeout
 * must be a whole number above zero.
 */
export const FlowActionSchema = z.object({
  type: z.literal('flow'),
  flow: z.string().min(1, NO_FLOW),
  params: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])).optional(),
  wait: z.boolean().optional(),
  timeoutSeconds: z.number().int().positive().optional(),
});

export const AirGroupActionSchema = z.object({
  type: z.literal('air'),
  canvas: z.string().min(1, NO_CANVAS),
  group: z.string().min(1, NO_GROUP),
});

export const DenyActionSchema = z.object({ type: z.literal('deny'), reason: z.string().max(500).optional() });

/** Kept as it is written; nothing runs it. */
export const UnknownActionSchema = z.looseObject({ type: z.string() });

export type PromptAction = z.infer<typeof PromptActionSchema>;
export type WebhookAction = z.infer<typeof WebhookActionSchema>;
export type FlowAction = z.infer<typeof FlowActionSchema>;
export type AirGroupAction = z.infer<typeof AirGroupActionSchema>;
export type DenyAction = z.infer<typeof DenyActionSchema>;
export type UnknownAction = z.infer<typeof UnknownActionSchema>;
export type KnownAction = PromptAction | WebhookAction | FlowAction | AirGroupAction | DenyAction;
/**
 * UnknownAction has a plain string as its type, so comparing action.type doesn't narrow this
 * union; isAction does that.
 */
export type ActionDefinition = KnownAction | UnknownAction;

/**
 * Each key must equal the type literal of its schema. A known action left out here would be
 * accepted as an unknown one, with its fields unchecked.
 */
const SCHEMAS = new Map<string, z.ZodType<ActionDefinition>>([
  ['prompt', PromptActionSchema],
  ['webhook', WebhookActionSchema],
  ['flow', FlowActionSchema],
  ['air', AirGroupActionSchema],
  ['deny', DenyActionSchema],
]);

/**
 * Looks at the type alone, so it may be relied on only for actions that ActionDefinitionSchema has
 * already parsed.
 */
export function isAction<T extends KnownAction['type']>(
  action: ActionDefinition,
  type: T,
): action is Extract<KnownAction, { type: T }> {
  return action.type === type;
}

const SHORT_ACTIONS = new Set(['flow', 'air', 'deny']);
const NAMED_FAILURES = new Set([NO_FLOW, NO_CANVAS, NO_GROUP]);
const SHORT_ACTION_RULES =
  'A flow action needs a non-empty `flow` slug; a deny reason is at most 500 characters; an air action needs a canvas and a group';

/**
 * The first stage is loose so that the fields beyond the type survive it; the strict schema in the
 * second stage needs them.
 */
export const ActionDefinitionSchema: z.ZodType<ActionDefinition> = UnknownActionSchema.pipe(
  z.transform((action, context) => {
    const schema = SCHEMAS.get(action.type);
    // An action such as { type: "later", x: 1 } comes out as it went in, with x kept.
    if (!schema) return action;
    // For the short actions, general messages give way to one sentence with their rules. An empty
    // flow slug keeps its own text, a timeout of -1 gets the rules, and prompt and webhook
    // messages stay as they are.
    const describe = (message: string) =>
      SHORT_ACTIONS.has(action.type) && !NAMED_FAILURES.has(message) ? SHORT_ACTION_RULES : message;
    return parseWith(schema, action, context, describe);
  }),
);
