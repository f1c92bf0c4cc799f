/*
 * Converts what the engine reports about tests and past runs into the shapes the automation
 * screens draw. A test's actions are folded into one result, while each history entry becomes one
 * timeline entry with a status, a summary and an error. The webhook details kept on such an entry
 * can later be turned into text for the clipboard.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { AutomationHistoryEntry, TestAutomationResult } from '@velto/shared/protocol/automations';
import type { ExecutionEntry, TestResult, WebhookDetails } from '../../../lib/automations/types.ts';

/** A test doesn't wait for the end of these. */
const STARTED_ONLY = new Set<string>(['prompt', 'flow', 'air']);

export function toTestResult({ actions }: TestAutomationResult): TestResult {
  // Needed because every() is true for an empty list, so a test without actions would otherwise
  // count as a success.
  if (actions.length === 0) return { state: 'error', stderr: i18n.t('automations.noActions') };
  // The first non-empty of stderr and error counts. An action with neither gives an empty string,
  // which is filtered out before the lines are joined.
  const messages = actions.map((action) =>
    translateEngineText(
      ('stderr' in action && action.stderr) || ('error' in action && action.error) || '',
      action.said,
    ),
  );
  // One failed action fails the whole test. Durations are added up, and a sum of 0 becomes
  // undefined, so no time of 0 is reported.
  return {
    state: actions.every(({ success }) => success) ? 'success' : 'error',
    isOngoing: actions.some(({ type }) => STARTED_ONLY.has(type)),
    stderr: messages.filter(Boolean).join('\n') || undefined,
    duration: actions.reduce((sum, { duration }) => sum + duration, 0) || undefined,
  };
}

/**
 * The order decides: a frame or a refusal wins over the rest, and the prompt is used when there is
 * no webhook. Attempts are mentioned from the second on.
 */
function summarize({ webhook, air, deny, prompt }: AutomationHistoryEntry): string | undefined {
  if (air) return i18n.t('automations.runsFrame');
  if (deny) return `${deny.tool}: ${deny.reason}`;
  if (!webhook) return prompt;
  const { method, url, attempts = 1 } = webhook;
  const call = `Webhook ${method} ${url}`;
  return attempts > 1 ? `${call} (${i18n.t('automations.attempts', { attempts })})` : call;
}

/**
 * The index must differ between the entries of one list, because it is what keeps their ids apart.
 */
export function toExecutionEntry(entry: AutomationHistoryEntry, event: string, index: number): ExecutionEntry {
  const { id, ts, ok, webhook, flow, deny } = entry;
  // A refusal is blocked whatever ok says. For the error, the most specific source comes first:
  // the webhook, then the flow, then the entry itself.
  return {
    // The actions of one automation can end in the same millisecond.
    id: `${id}-${ts}-${index}`,
    automationId: id,
    event,
    status: deny ? 'blocked' : ok ? 'success' : 'error',
    state: entry.state,
    duration: webhook?.durationMs ?? 0,
    timestamp: ts,
    sessionId: entry.sessionId,
    flow,
    actionSummary: summarize(entry),
    error: webhook?.error ?? flow?.error ?? entry.error,
    said: entry.said,
    webhookDetails: webhook,
    retryId: entry.retryId,
  };
}

/**
 * Attempts and error are left out when they say nothing new. The response body follows the JSON as
 * plain text, so its line breaks and quotes stay readable.
 */
export function toCopyText({ method, url, statusCode, durationMs, attempts = 1, error, responseBody }: WebhookDetails) {
  const record = { method, url, statusCode, durationMs, ...(attempts > 1 && { attempts }), ...(error && { error }) };
  const text = JSON.stringify(record, null, 2);
  return responseBody ? `${text}\n\n--- Response Body ---\n${responseBody}` : text;
}
