/*
 * Builds the entries that the automation history stores, with one function for each kind of
 * action. They share `stamp` for the id, time and outcome, and cut long texts such as prompts,
 * errors and response bodies to a fixed length. Nothing is written here; the callers get plain
 * objects. Only a failed webhook also carries what is needed to send it again.
 */
import { randomUUID } from 'node:crypto';
import type { Said } from '@velto/core/said';
import type { AutomationHistoryEntry, AutomationRunState } from '../../protocol/automations.ts';
import { DEFAULT_WEBHOOK_METHOD, HISTORY_FIELD_MAX_LENGTH } from '../constants.ts';
import type { Variables } from '../matching/variables.ts';

interface Outcome {
  matcherId: string;
  ok: boolean;
  /** Where more is to be said than whether it went well. */
  state?: AutomationRunState;
  /** Of its error. */
  said?: Said;
}

export interface StoredHistoryEntry extends AutomationHistoryEntry {
  /** What the event of a failed webhook brought, to send it again. */
  variables?: Variables;
}

const cut = (text: string) => text.slice(0, HISTORY_FIELD_MAX_LENGTH);
/**
 * An empty text becomes undefined, and JSON then leaves the field out.
 */
const optional = (text: string | undefined) => (text ? cut(text) : undefined);
/**
 * `ts` is the moment the entry is built, not one that the caller passes in.
 */
const stamp = ({ matcherId, ok, state, said }: Outcome) => ({ id: matcherId, ts: Date.now(), ok, state, said });

export function createPromptHistoryEntry(
  run: Outcome & { sessionId?: string; prompt?: string; error?: string },
): AutomationHistoryEntry {
  const { sessionId, prompt, error } = run;
  return { ...stamp(run), sessionId: optional(sessionId), prompt: optional(prompt), error: optional(error) };
}

type WebhookRun = Outcome &
  Omit<NonNullable<AutomationHistoryEntry['webhook']>, 'method'> & { method?: string; variables?: Variables };

export function createWebhookHistoryEntry(run: WebhookRun): StoredHistoryEntry {
  const { method = DEFAULT_WEBHOOK_METHOD, statusCode, durationMs, attempts = 1 } = run;
  // The address is stored only in its shortened form. `attempts` appears from the second one on: 1
  // or none gives undefined, 3 stays 3.
  const webhook = {
    method,
    url: redactUrl(run.url),
    statusCode,
    durationMs,
    attempts: attempts > 1 ? attempts : undefined,
    error: optional(run.error),
    responseBody: optional(run.responseBody),
  };
  // Each failed call gets a fresh id and keeps its variables. After a success this is undefined,
  // and spreading that adds no fields.
  const again = run.ok ? undefined : { retryId: randomUUID(), variables: run.variables };
  return { ...stamp(run), webhook, ...again };
}

export function createFlowHistoryEntry(
  run: Outcome & { flow: string; runId?: string; status?: string; error?: string },
): AutomationHistoryEntry {
  const { flow, runId, status, error } = run;
  return {
    ...stamp(run),
    flow: { slug: cut(flow), runId: optional(runId), status: optional(status), error: optional(error) },
  };
}

export const createAirHistoryEntry = (
  run: Outcome & { canvas: string; group: string; error?: string },
): AutomationHistoryEntry => ({
  ...stamp(run),
  air: { canvas: run.canvas, group: run.group },
  error: optional(run.error),
});

export function createDenyHistoryEntry(denial: {
  matcherId: string;
  toolName: string;
  reason: string;
  sessionId?: string;
}): AutomationHistoryEntry {
  const { matcherId, toolName, reason, sessionId } = denial;
  // A denial counts as a success, since refusing the tool is what the action was there to do.
  return { ...stamp({ matcherId, ok: true }), sessionId, deny: { tool: toolName, reason: cut(reason) } };
}

/** Addresses of webhooks hold their keys in the login, the query or the end of a long path. */
export function redactUrl(text: string): string {
  const url = URL.parse(text);
  // What does not parse as an address cannot be taken apart, so its first 30 characters stand for
  // it.
  if (!url) return `${text.slice(0, 30)}...`;
  const { origin, pathname } = url;
  // `origin` leaves out login and query. A path of up to 20 characters stays whole;
  // "/hooks/T012/B345/abcdef" has 23 and becomes "/hooks/T012/B34...".
  return origin + (pathname.length > 20 ? `${pathname.slice(0, 15)}...` : pathname);
}
