/*
 * Turns unknown data into typed automation conditions. A record first has to name a known kind in
 * `condition`; it then goes whole to the schema of that kind through `parseWith`, which passes on
 * the parsed value or that schema's issues. Logical conditions hold lists of further conditions,
 * so parsing runs through the same entry schema at each level.
 */
import { z } from 'zod';
import { VALID_WEEKDAYS } from './constants.ts';

/**
 * Checks the shape only: "29:75" passes here and is refused by `validateTimeCondition`.
 */
const clockTime = z.string().regex(/^\d{2}:\d{2}$/, 'Must be HH:MM format');

export const TimeConditionSchema = z.object({
  condition: z.literal('time'),
  after: clockTime.optional(),
  before: clockTime.optional(),
  weekday: z.array(z.enum(VALID_WEEKDAYS)).optional(),
  timezone: z.string().optional(),
});

const OPERATORS = '(value, from/to, contains, or not_value)';

/** Values are compared with an event's payload, where null is a value like any other. */
export const StateConditionSchema = z
  .object({
    condition: z.literal('state'),
    field: z.string().min(1, 'Field name cannot be empty'),
    value: z.unknown().optional(),
    from: z.unknown().optional(),
    to: z.unknown().optional(),
    contains: z.string().optional(),
    not_value: z.unknown().optional(),
  })
  .superRefine((state, context) => {
    // Tests for the key and not its value, so `value: null` counts as an operator. `from` and `to`
    // form one group: both together give a count of 1 and pass, while `value` with `contains`
    // gives 2 and fails.
    const groups = ['value' in state, 'from' in state || 'to' in state, 'contains' in state, 'not_value' in state];
    const count = groups.filter(Boolean).length;
    if (count === 1) return;
    const message =
      count === 0
        ? `State condition must have at least one operator ${OPERATORS}`
        : `State condition must use exactly one operator group ${OPERATORS}`;
    context.addIssue({ code: 'custom', path: ['field'], message });
  });

export type TimeCondition = z.infer<typeof TimeConditionSchema>;
export type StateCondition = z.infer<typeof StateConditionSchema>;

export interface LogicalCondition {
  condition: 'and' | 'or' | 'not';
  conditions: AutomationCondition[];
}

export type AutomationCondition = TimeCondition | StateCondition | LogicalCondition;

const LogicalConditionSchema: z.ZodType<LogicalCondition> = z.object({
  condition: z.enum(['and', 'or', 'not']),
  // A getter, because `AutomationConditionSchema` is declared further down and in turn needs this
  // schema; reading it right here would throw while the module loads.
  get conditions() {
    return z.array(AutomationConditionSchema).min(1, 'Logical condition must have at least one sub-condition');
  },
});

const SCHEMAS: Readonly<Record<string, z.ZodType<AutomationCondition>>> = {
  time: TimeConditionSchema,
  state: StateConditionSchema,
  and: LogicalConditionSchema,
  or: LogicalConditionSchema,
  not: LogicalConditionSchema,
};

/**
 * The loose object keeps the fields it does not know, which the chosen schema still has to check.
 * The enum and the keys of `SCHEMAS` must stay the same, or the lookup finds nothing.
 */
export const AutomationConditionSchema: z.ZodType<AutomationCondition> = z
  .looseObject({ condition: z.enum(['time', 'state', 'and', 'or', 'not']) })
  .pipe(z.transform((record, context) => parseWith(SCHEMAS[record.condition]!, record, context)));

/** Picks the schema by a field of the record, so that only that schema's complaints are reported. */
export function parseWith<T>(
  schema: z.ZodType<T>,
  record: unknown,
  context: z.RefinementCtx,
  describe = (message: string) => message,
): T {
  const parsed = schema.safeParse(record);
  if (parsed.success) return parsed.data;
  for (const { path, message } of parsed.error.issues) {
    context.addIssue({ code: 'custom', path: [...path], message: describe(message) });
  }
  // Only satisfies the return type: the issues added above already make the parse fail.
  return z.NEVER;
}
