/*
 * Checks the automations file and brings it into the shape that the rest works with. Each list is
 * validated under whatever key it has; only then does the transform sort the lists by current
 * event name. A faulty automation therefore fails the parse even under an unknown event.
 */
import { z } from 'zod';
import { say } from '../i18n/say.ts';
import { ActionDefinitionSchema } from './action-schema.ts';
import { AutomationConditionSchema } from './condition-schema.ts';
import {
  AGENT_EVENTS,
  APP_EVENTS,
  type AutomationEvent,
  DEPRECATED_EVENT_ALIASES,
  MAX_AUTOMATION_DEPTH_CAP,
  MAX_SESSIONS_PER_MINUTE_CAP,
} from './constants.ts';

export * from './action-schema.ts';
export * from './condition-schema.ts';

/** One automation: which events it answers, and what it does then. */
export const AutomationMatcherSchema = z.object({
  id: z.string().optional(),
  name: z.string().optional(),
  /** A regular expression; without one every event of the kind counts. */
  matcher: z.string().optional(),
  cron: z.string().optional(),
  timezone: z.string().optional(),
  permissionMode: z.enum(['safe', 'ask', 'allow-all']).optional(),
  labels: z.array(z.string()).optional(),
  enabled: z.boolean().optional(),
  conditions: z.array(AutomationConditionSchema).optional(),
  telegramTopic: z.string().min(1).max(128).optional(),
  actions: z.array(ActionDefinitionSchema).min(1, say('engine.check.noActions').words),
});

export type AutomationMatcher = z.infer<typeof AutomationMatcherSchema>;

/**
 * A value above the cap is lowered to it, while a negative or fractional one is an error. A
 * missing one stays undefined.
 */
const limit = (cap: number) =>
  z
    .number()
    .int()
    .min(0)
    .transform((value) => Math.min(value, cap))
    .optional();

export const AutomationsConfigSchema = z
  .object({
    version: z.number().optional(),
    automations: z.record(z.string(), z.array(AutomationMatcherSchema)).optional(),
    settings: z
      .object({
        maxAutomationDepth: limit(MAX_AUTOMATION_DEPTH_CAP),
        maxSessionsPerMinute: limit(MAX_SESSIONS_PER_MINUTE_CAP),
      })
      .optional(),
  })
  .transform(({ automations, ...rest }) => ({ ...rest, automations: gatherByEvent(automations ?? {}) }));

/**
 * The type after the transform: `automations` is always there, if only as an empty object.
 */
export type AutomationsConfig = z.infer<typeof AutomationsConfigSchema>;

const EVENTS = new Set<string>([...APP_EVENTS, ...AGENT_EVENTS]);

function gatherByEvent(lists: Record<string, AutomationMatcher[]>) {
  const gathered: Partial<Record<AutomationEvent, AutomationMatcher[]>> = {};
  const unknown: string[] = [];
  for (const [key, matchers] of Object.entries(lists)) {
    // Own keys only, or an event called "constructor" would find an inherited function.
    const current = Object.hasOwn(DEPRECATED_EVENT_ALIASES, key) ? DEPRECATED_EVENT_ALIASES[key] : undefined;
    if (current) console.warn(`[automations] Deprecated event name "${key}" — use "${current}" instead`);
    const event = current ?? key;
    // An old and a new name for one event share a list, in the order of the file's keys, so
    // neither replaces the other.
    if (EVENTS.has(event)) (gathered[event as AutomationEvent] ??= []).push(...matchers);
    else unknown.push(key);
  }
  // Unknown names cost only a warning, and the other events still work.
  if (unknown.length > 0) console.warn(`[automations] Unknown event types ignored: ${unknown.join(', ')}`);
  return gathered;
}
