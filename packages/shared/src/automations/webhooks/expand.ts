import { WEBHOOK_VARIABLE_PREFIX } from '@velto/session-tools-core/runtime/own-secrets';
import { isRecord } from '../../utils/is-record.ts';
import { tryParseJson } from '../../utils/try-parse-json.ts';
import type { WebhookAction } from '../action-schema.ts';
import {
  expandEnvVars,
  expandKnownVars,
  listReferences,
  type Variables,
  webhookSecrets,
} from '../matching/variables.ts';

type Change = (text: string) => string;

/** Value by value and never in the JSON text, where a quotation mark in foreign data could add fields. */
function changeStrings<T>(value: T, change: Change): T {
  if (typeof value === 'string') return change(value) as T;
  if (Array.isArray(value)) return value.map((item: unknown) => changeStrings(item, change)) as T;
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, changeStrings(item, change)])) as T;
}

function changeTemplates(action: WebhookAction, change: Change): WebhookAction {
  const { url, headers, body, auth } = action;
  return { ...action, ...changeStrings({ url, headers, body, auth }, change) };
}

/** A value of the event stays one part of the address, unless its author lets the address begin with it. */
export const expandUrl = (url: string, variables: Variables): string =>
  expandEnvVars(url, variables, (value, name, at) => {
    if (at === 0 || name.startsWith(WEBHOOK_VARIABLE_PREFIX)) return value;
    // Encoded once, ".." would still lead one folder up.
    return encodeURIComponent(value === '..' ? '%2E%2E' : value.toWellFormed());
  });

/**
 * In a body that is written as JSON text, a quotation mark or a line break would end the string that a value stands in.
 * Outside of strings a value brings its own JSON, as that of the whole event does.
 */
function expandBody(body: string, variables: Variables): string {
  const isJson = typeof (tryParseJson(expandEnvVars(body, variables, () => '0')) ?? '') === 'object';
  const isInString = (at: number) => body.slice(0, at).replaceAll(/\\./g, '').split('"').length % 2 === 0;
  return expandEnvVars(body, variables, (value, _name, at) =>
    isJson && isInString(at) ? JSON.stringify(value).slice(1, -1) : value,
  );
}

export const expandWebhookAction = (action: WebhookAction, variables: Variables): WebhookAction => ({
  ...changeTemplates(action, (text) => expandEnvVars(text, variables)),
  ...(typeof action.body === 'string' && { body: expandBody(action.body, variables) }),
  url: expandUrl(action.url, variables),
});

/** For a request without an event. */
export function expandWebhookSecrets(action: WebhookAction): WebhookAction {
  const secrets = webhookSecrets();
  return changeTemplates(action, (text) => expandKnownVars(text, secrets));
}

const isSecret = (name: string) => name.startsWith(WEBHOOK_VARIABLE_PREFIX);

/** The names of what an event has to bring. The keys of the process are there at any time. */
export function listEventVariables(actions: WebhookAction[]): Set<string> {
  const used = new Set<string>();
  const note = (text: string) => {
    for (const name of listReferences(text)) if (!isSecret(name)) used.add(name);
    return text;
  };
  for (const action of actions) changeTemplates(action, note);
  return used;
}

const SHORT = 500;

/**
 * What has to be stored to send the actions later. Short ones are kept unasked, since an action may be mended until
 * then. The keys of the process stay off the disk.
 */
export function pickKeptVariables(actions: WebhookAction[], variables: Variables): Variables {
  const used = listEventVariables(actions);
  const isKept = ([name, value]: [string, string]) => used.has(name) || (!isSecret(name) && value.length <= SHORT);
  return Object.fromEntries(Object.entries(variables).filter(isKept));
}
