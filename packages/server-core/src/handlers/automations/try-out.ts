/*
 * Tries out the actions of an automation on request, and sends its webhooks again after a failure.
 * A test takes the actions from the payload, puts the stored ones in their place where only
 * secrets differ, validates each and hands it to the function for its type. A replay instead reads
 * the matcher from the config file and the event's variables from the history. Both send webhooks
 * through the same function, which also records the run. Failures to start a prompt, flow or frame
 * become part of the outcome, whereas a replay that cannot begin throws.
 */
import { engineError, reasonOf, tell } from '@velto/shared/i18n/say';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import {
  type ActionDefinition,
  ActionDefinitionSchema,
  type AirGroupAction,
  type FlowAction,
  isAction,
  type PromptAction,
  type WebhookAction,
} from '@velto/shared/automations/action-schema';
import { readAutomationsFile } from '@velto/shared/automations/config-file';
import { createFlowHistoryEntry, createWebhookHistoryEntry } from '@velto/shared/automations/history/entries';
import { readAutomationHistory, recordHistory } from '@velto/shared/automations/history/store';
import { parsePromptReferences } from '@velto/shared/automations/matching/matchers';
import { AutomationMatcherSchema } from '@velto/shared/automations/schema';
import { type Variables, webhookSecrets } from '@velto/shared/automations/matching/variables';
import { expandWebhookSecrets, listEventVariables } from '@velto/shared/automations/webhooks/expand';
import { withoutWebhookSecrets } from '@velto/shared/automations/webhooks/hidden-secrets';
import { executeWebhookRequest } from '@velto/shared/automations/webhooks/request';
import type { Workspace } from '@velto/shared/config/types';
import type {
  ReplayAutomationResult,
  TestActionOutcome,
  TestAutomationPayload,
  TestAutomationResult,
  WebhookResult,
} from '@velto/shared/protocol/automations';
import { isRecord } from '@velto/shared/utils/is-record';
import { BUSY, invokeAutomationFlow, isFrameOpen, runFrame } from '../../engines/automation-runs.ts';
import type { SessionOperations } from '../deps.ts';

/** The window gives up on the whole call after 30 seconds. */
const WEBHOOK_TIMEOUT_MS = 20_000;

interface Test {
  sessionManager: SessionOperations;
  workspace: Workspace;
  payload: TestAutomationPayload;
}

/** Runs each action once, without an event and so without its variables. */
export async function testAutomation(test: Test): Promise<TestAutomationResult> {
  const results = [];
  // Read once before the loop, so that all actions are compared with the same state of the file.
  const stored = storedActions(test);
  for (const shown of test.payload.actions) {
    // A window elsewhere was shown the action without its secrets, and sends it back so.
    const action = stored.find((one) => isDeepStrictEqual(withoutWebhookSecrets({ ...one }), shown)) ?? shown;
    const start = Date.now();
    // The time is taken when this one action settles, so webhooks that run side by side each get
    // their own duration.
    const result = testAction(test, action).then((outcome) => ({ ...outcome, duration: Date.now() - start }));
    results.push(result);
    // Webhooks go side by side, or two slow ones would outlast the window's patience.
    if (action.type !== 'webhook') await result;
  }
  // The promises were pushed in the order of the payload, and Promise.all keeps it, whichever
  // webhook answers first.
  return { actions: await Promise.all(results) };
}

/**
 * Returns an empty list if the file, the matcher or its actions are missing; the test then runs
 * the actions just as the window sent them.
 */
function storedActions({ workspace, payload }: Test): ActionDefinition[] {
  const events = Object.values(readAutomationsFile(workspace.rootPath)?.automations ?? {});
  // Matchers are grouped by event, but the payload is matched by id alone, so all groups are
  // flattened into one list.
  const matcher = events.flat().find((one) => isRecord(one) && one.id === payload.automationId);
  return Array.isArray(matcher?.actions) ? matcher.actions : [];
}

async function testAction(test: Test, given: ActionDefinition): Promise<TestActionOutcome> {
  // The payload comes from a window and may hold an unfinished action. Only the first problem is
  // reported, as an outcome, so that the other actions still run.
  const { data: action, error } = ActionDefinitionSchema.safeParse(given);
  if (!action) return { type: 'unsupported', success: false, error: error.issues[0]!.message };
  if (isAction(action, 'webhook')) return sendOnce(test.workspace, test.payload.automationId, action);
  if (isAction(action, 'prompt')) return testPrompt(test, action);
  if (isAction(action, 'flow')) return testFlow(test, action);
  if (isAction(action, 'air')) return testFrame(test, action);
  // What gets past this check is a deny action; other types that the schema accepts but no branch
  // above handles end here.
  if (!isAction(action, 'deny')) {
    return { type: 'unsupported', success: false, error: `An action of the type "${action.type}" cannot be tested.` };
  }
  const stderr =
    `This automation blocks the matching tool with: "${action.reason?.trim() || 'no reason given'}". ` +
    'It is evaluated when a tool runs, so there is nothing to execute here.';
  return { type: 'deny', success: true, stderr };
}

/** Without the variables of an event, references to them are sent as they are written. */
async function sendOnce(
  workspace: Workspace,
  matcherId: string | undefined,
  action: WebhookAction,
  variables?: Variables,
) {
  // Without variables, secrets are filled in beforehand and no environment is passed. With them,
  // the action goes in unexpanded and the environment supplies both; secrets are spread last and
  // win over an event variable of the same name.
  const result: WebhookResult = await executeWebhookRequest(variables ? action : expandWebhookSecrets(action), {
    env: variables && { ...variables, ...webhookSecrets() },
    timeoutMs: WEBHOOK_TIMEOUT_MS,
  });
  // History is kept by matcher id, so a test of an automation that has none leaves no entry.
  if (matcherId) {
    // The variables are stored with the run because a later replay takes them from there.
    const run = { ...result, matcherId, ok: result.success, method: action.method, variables };
    await recordHistory(workspace.rootPath, createWebhookHistoryEntry(run));
  }
  // No window needs a key that the address holds.
  return { ...result, url: action.url };
}

async function testPrompt(test: Test, action: PromptAction): Promise<TestActionOutcome> {
  const { id: workspaceId, rootPath: workspaceRootPath } = test.workspace;
  const { automationId: matcherId, automationName, labels, permissionMode, telegramTopic } = test.payload;
  // Both branches below return the same fields, so a failure to start turns into a result and does
  // not reject the whole test. With waitForCompletion off, success means that the session started,
  // not that the prompt was carried out.
  const { sessionId, error, said } = await test.sessionManager
    .executePromptAutomation({
      ...action,
      ...parsePromptReferences(action.prompt),
      workspaceId,
      workspaceRootPath,
      matcherId,
      automationName,
      labels,
      permissionMode,
      telegramTopic,
      waitForCompletion: false,
    })
    .then(
      (started) => ({ ...started, error: undefined, said: undefined }),
      (failure: unknown) => ({ sessionId: undefined, said: undefined, ...tell({ error: reasonOf(failure) }) }),
    );
  return { type: 'prompt', success: !error, sessionId, stderr: error, said };
}

/**
 * Starts the flow without waiting for its end. A rejected call is given the shape of a refused
 * one, so both are recorded in the history and shown in the same way.
 */
async function testFlow(test: Test, { flow, params }: FlowAction): Promise<TestActionOutcome> {
  const call = {
    slug: flow,
    params,
    wait: false,
    invokedBy: { kind: 'ui', name: test.payload.automationName },
  } as const;
  const { ok, runId, error, said } = await invokeAutomationFlow(
    test.sessionManager.engine,
    test.workspace.id,
    call,
  ).catch((failure: unknown) => ({
    ok: false,
    runId: undefined,
    said: undefined,
    ...tell({ error: reasonOf(failure) }),
  }));
  const { automationId: matcherId } = test.payload;
  if (matcherId) {
    await recordHistory(test.workspace.rootPath, createFlowHistoryEntry({ matcherId, ok, flow, runId, error, said }));
  }
  // Needs the run id as well as ok, since the text names the run.
  const stderr = ok && runId ? `Started "${flow}" — run ${runId}. It keeps going after this dialog closes.` : undefined;
  return { type: 'flow', success: ok, flow, runId, stderr, error, said };
}

/** Only a refusal is waited for, which comes at once. How the blocks fare is seen on the canvas. */
async function testFrame(test: Test, { canvas, group }: AirGroupAction): Promise<TestActionOutcome> {
  const { sessionManager, workspace, payload } = test;
  const place = { workspaceId: workspace.id, workspaceRootPath: workspace.rootPath };
  const frame = { canvas, group, matcherId: payload.automationId };
  // Only its reject is used, which runFrame gets as a callback. The promise never resolves, so it
  // can end the race below only by a refusal.
  const refused = Promise.withResolvers<never>();
  // Checked before anything starts, so a frame that is already open is answered with BUSY and not
  // run a second time.
  if (isFrameOpen(sessionManager.engine, workspace.id, frame))
    return { type: 'air', success: false, ...tell({ stderr: BUSY }) };
  try {
    void runFrame(sessionManager.engine, place, frame, async () => undefined, refused.reject);
    // The next turn of the event loop wins unless a refusal has come by then, and that counts as
    // started. A later refusal changes nothing in the answer and is no unhandled rejection,
    // because the race has already subscribed to the promise.
    await Promise.race([refused.promise, nextTurn()]);
    return { type: 'air', success: true };
  } catch (failure) {
    return { type: 'air', success: false, ...tell({ stderr: reasonOf(failure) }) };
  }
}

interface Replay {
  automationId: string;
  eventName: string;
  retryId?: string | null;
}

/** Sends all webhooks of an automation again, for the event of the one that failed. */
export async function replayAutomation(
  workspace: Workspace,
  { automationId, eventName, retryId }: Replay,
): Promise<ReplayAutomationResult> {
  const events = readAutomationsFile(workspace.rootPath)?.automations;
  const matchers = isRecord(events) && events[eventName];
  // The list is raw JSON at this point, so an entry may be null; the optional access skips it.
  const matcher: unknown = Array.isArray(matchers) && matchers.find((one) => one?.id === automationId);
  if (!matcher) throw new Error('Automation not found');
  // Checked as a whole before anything is sent: one invalid action stops the replay, even if it is
  // not a webhook.
  const { data, error } = AutomationMatcherSchema.safeParse(matcher);
  if (!data) throw new Error(error.issues[0]!.message);
  const webhooks = data.actions.filter((action) => isAction(action, 'webhook'));
  if (webhooks.length === 0) throw new Error('No webhook actions to replay');
  // Searches from the end of the history. With failed runs r1 and then r2, no retryId finds r2,
  // while the retryId of r1 finds r1. Successful runs and entries without a webhook are passed
  // over.
  const failed = readAutomationHistory(workspace.rootPath).findLast(
    (entry) => entry.id === automationId && entry.webhook && !entry.ok && (!retryId || entry.retryId === retryId),
  );
  const variables = failed?.variables;
  // If a failure was found or asked for, but its variables are not there, webhooks that refer to
  // them cannot be rebuilt, so nothing is sent. With neither a failure nor a retryId, they go out
  // with those references as written.
  if ((failed || retryId) && !variables && listEventVariables(webhooks).size > 0)
    throw engineError('engine.webhook.eventGone');
  // All webhooks are sent at once, including those that succeeded the first time, and each send
  // adds its own history entry.
  const results = await Promise.all(webhooks.map((action) => sendOnce(workspace, automationId, action, variables)));
  return { results: results.map((result) => ({ ...result, duration: result.durationMs })) };
}
