import { WEBHOOK_VARIABLE_PREFIX, withoutOwnSecrets } from '@velto/session-tools-core/runtime/own-secrets';
import type { AutomationEvent } from '../constants.ts';
import type { AutomationEventPayload } from '../events.ts';

export type Variables = Record<string, string>;

/** Fixed variables cover these. */
const PAYLOAD_SKIP_KEYS = new Set(['sessionId', 'sessionName', 'workspaceId', 'timestamp', 'data']);

/** No field of an event becomes one of these: a sender could otherwise supply a key or an address that is not set. */
const RESERVED_NAME = /^VELTO_(?:EVENT$|EVENT_DATA$|SESSION_METADATA$|WH_)/;

const REFERENCE = /\$\{([^}]+)\}|\$([A-Za-z_]\w*)/g;

/** Makes a value fit for its place; `at` is where its reference stands in the text. */
export type Encode = (value: string, name: string, at: number) => string;

/** What is inserted is never scanned again, so foreign text can't name variables. */
export function expandEnvVars(text: string, variables: Variables, encode: Encode = (value) => value): string {
  return text.replace(REFERENCE, (_reference, braced: string | undefined, bare: string, at: number) => {
    const name = braced ?? bare;
    return Object.hasOwn(variables, name) ? encode(variables[name]!, name, at) : '';
  });
}

/** Leaves references to variables that are not given as they are written. */
export const expandKnownVars = (text: string, variables: Variables): string =>
  text.replace(REFERENCE, (reference) => expandEnvVars(reference, variables) || reference);

export const listReferences = (text: string): string[] =>
  [...text.matchAll(REFERENCE)].map(([, braced, bare]) => (braced ?? bare)!);

export function sanitizeForShell(text: string): string {
  return text
    .replace(/[\\`$"']/g, '\\$&')
    .replaceAll('\n', '\\n')
    .replaceAll('\r', '\\r');
}

export const toEnvValue = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

export function variableName(key: string): string {
  const snake = key.replace(/([a-z0-9])([A-Z])/g, '$1_$2').replace(/\W/g, '_');
  return `VELTO_${snake.toUpperCase()}`;
}

/** The event's own fields come last, so that they win over what was delivered with it. */
function eventFieldEntries(payload: AutomationEventPayload): [string, unknown][] {
  const own = Object.entries(payload).filter(([key]) => !PAYLOAD_SKIP_KEYS.has(key));
  return [...Object.entries(payload.data ?? {}), ...own].filter(([, value]) => value !== undefined);
}

function buildBaseEventEnv(event: string, payload: AutomationEventPayload, escape = (text: string) => text): Variables {
  const { sessionId, sessionName, workspaceId, timestamp } = payload;
  const variables: Variables = { VELTO_EVENT: event, VELTO_EVENT_DATA: JSON.stringify(payload) };
  if (sessionId || sessionName) {
    variables.VELTO_SESSION_METADATA = JSON.stringify({ id: sessionId || undefined, name: sessionName || undefined });
  }
  if (event === 'SchedulerTick') {
    const now = new Date(timestamp);
    variables.VELTO_LOCAL_TIME = now.toTimeString().slice(0, 5);
    variables.VELTO_LOCAL_DATE = new Date(timestamp - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
  }
  for (const [key, value] of eventFieldEntries(payload)) {
    const name = variableName(key);
    if (!RESERVED_NAME.test(name)) variables[name] = typeof value === 'string' ? escape(value) : toEnvValue(value);
  }
  // Last, since agents report a `session_id` of their own, which names none of our sessions.
  if (sessionId) variables.VELTO_SESSION_ID = sessionId;
  if (sessionName) variables.VELTO_SESSION_NAME = escape(sessionName);
  if (workspaceId) variables.VELTO_WORKSPACE_ID = workspaceId;
  return variables;
}

export const webhookSecrets = (): Variables =>
  Object.fromEntries(
    Object.entries(process.env).filter(([name]) => name.startsWith(WEBHOOK_VARIABLE_PREFIX)),
  ) as Variables;

/** For messages and records: shows the name of each key in its place. */
export const hideWebhookSecrets = (text: string): string =>
  Object.entries(webhookSecrets()).reduce(
    (rest, [name, secret]) => (secret ? rest.replaceAll(secret, () => `$${name}`) : rest),
    text,
  );

/** For prompts and flows, whose texts an agent may copy into a command. */
export const buildEnvFromPayload = (event: string, payload: AutomationEventPayload): Variables => ({
  ...(withoutOwnSecrets(process.env) as Variables),
  ...buildBaseEventEnv(event, payload, sanitizeForShell),
});

export const buildWebhookEnv = (event: string, payload: AutomationEventPayload): Variables => ({
  ...buildBaseEventEnv(event, payload),
  ...webhookSecrets(),
});

const TOOL_FIELDS = ['tool_name', 'tool_input'];
const AGENT_FIELDS = ['agent_id', 'agent_type'];
const SDK_INPUT_FIELDS: Partial<Record<AutomationEvent, string[]>> = {
  PreToolUse: [...TOOL_FIELDS, 'tool_response'],
  PostToolUse: [...TOOL_FIELDS, 'tool_response'],
  PostToolUseFailure: [...TOOL_FIELDS, 'error'],
  UserPromptSubmit: ['prompt'],
  SessionStart: ['source', 'model'],
  SubagentStart: AGENT_FIELDS,
  SubagentStop: AGENT_FIELDS,
  Notification: ['message', 'title'],
};

/** For an event as the agent reports it, before it has become a payload. */
export function buildEnvFromSdkInput(event: AutomationEvent, input: Record<string, unknown>): Variables {
  const variables: Variables = { ...(withoutOwnSecrets(process.env) as Variables), VELTO_EVENT: event };
  for (const field of SDK_INPUT_FIELDS[event] ?? []) {
    if (input[field]) variables[variableName(field)] = sanitizeForShell(toEnvValue(input[field]));
  }
  return variables;
}
