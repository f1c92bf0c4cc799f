import { isStopNotice } from '@velto/core/message-rules';
import { DEFAULT_MAX_AUTOMATION_DEPTH } from '@velto/shared/automations/constants';
import type { PendingPrompt } from '@velto/shared/automations/events';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { isValidLabelId } from '@velto/shared/labels/operations';
import { ensureLabelsExist } from '@velto/shared/labels/unknown-labels';
import { extractLabelId } from '@velto/shared/labels/values';
import { agentWordsAfter } from '@velto/shared/permissions/reach';
import { loadAllSkills } from '@velto/shared/skills/storage';
import { loadWorkspaceSources } from '@velto/shared/sources/storage';
import { createPromptHistoryEntry } from '@velto/shared/automations/history/entries';
import { INTERRUPTED, openRun } from '@velto/shared/automations/history/open-runs';
import { recordHistory } from '@velto/shared/automations/history/store';
import type { AutomationRunState } from '@velto/shared/protocol/automations';
import { EngineError, EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import type { SessionLifecycle } from '../lifecycle/lifecycle.ts';
import { isCutOffRecord } from '../records/message-records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import { answeredWithout } from '../sources/session-sources.ts';

type Engine = SessionTurns & { lifecycle: SessionLifecycle };

const NAME_PROMPT_LENGTH = 50;

export interface PromptAutomationInput extends Partial<PendingPrompt> {
  workspaceId: string;
  workspaceRootPath: string;
  prompt: string;
  /** With false the answer comes as soon as the session exists. */
  waitForCompletion?: boolean;
  maxDepth?: number;
  onCreated?(sessionId: string): void;
}

/** Binds a new session to a topic of a chat platform. */
export type AutomationBinder = (binding: {
  workspaceId: string;
  sessionId: string;
  topicName: string;
}) => Promise<void>;

export class AutomationDepthError extends Error {
  constructor(depth: number, limit: number) {
    super(
      `Automation depth ${depth} exceeds the workspace limit of ${limit}. A session created by an automation cannot ` +
        'set off another one unless settings.maxAutomationDepth in automations.json allows it.',
    );
  }
}

/** Starts the sessions that prompt actions ask for. */
export class PromptSessions {
  binder?: AutomationBinder;
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  async execute(input: PromptAutomationInput): Promise<{ sessionId: string }> {
    const { workspaceId, workspaceRootPath: root, prompt, labels, llmConnection, event, sourceSessionId } = input;
    const depth = this.requireDepth(input);
    if (llmConnection && !getLlmConnection(llmConnection)) {
      sessionLogger().warn(`[Automations] llmConnection "${llmConnection}" not found, using default`);
    }
    const { sourceSlugs = [], skillSlugs } = resolveAutomationMentions(root, input.mentions ?? []) ?? {};
    const name = input.automationName || nameAfter(prompt);
    const usable = labels && usableLabels(root, labels);
    const { id: sessionId } = await this.#engine.lifecycle.create(workspaceId, {
      name,
      labels: usable,
      agentWords: agentWordsAfter({}, { labels: usable }, input.reachOfLabels),
      permissionMode: input.permissionMode ?? 'safe',
      enabledSourceSlugs: sourceSlugs.length > 0 ? sourceSlugs : undefined,
      llmConnection,
      model: input.model,
      thinkingLevel: input.thinkingLevel,
      // From its first moment on: its very creation raises events.
      triggeredBy: { automationName: name, timestamp: Date.now(), event, depth, sourceSessionId },
    });
    const session = this.#engine.sessions.get(sessionId);
    if (session) session.heldBackBy = input.heldBackBy;
    input.onCreated?.(sessionId);
    await this.#bind(workspaceId, sessionId, input.telegramTopic?.trim());
    await this.#engine.inbox.send(sessionId, { message: prompt, purpose: 'automation', options: { skillSlugs } });
    return { sessionId };
  }

  requireDepth({
    sourceSessionId = '',
    maxDepth = DEFAULT_MAX_AUTOMATION_DEPTH,
  }: Partial<PromptAutomationInput>): number {
    const depth = (this.#engine.sessions.get(sourceSessionId)?.triggeredBy?.depth ?? 0) + 1;
    if (depth > maxDepth) throw new AutomationDepthError(depth, maxDepth);
    return depth;
  }

  async #bind(workspaceId: string, sessionId: string, topicName: string | undefined): Promise<void> {
    try {
      if (topicName) await this.binder?.({ workspaceId, sessionId, topicName });
    } catch (error) {
      sessionLogger().warn(`[Automations] Failed to bind session ${sessionId} to its topic:`, error);
    }
  }
}

/** A mistake in the label file must not keep an automation from its work. */
function usableLabels(root: string, entries: string[]): string[] {
  try {
    return ensureLabelsExist(root, entries);
  } catch (error) {
    sessionLogger().warn('[Automations] Missing labels could not be created:', error);
    return entries.filter((entry) => isValidLabelId(root, extractLabelId(entry)));
  }
}

const nameAfter = (prompt: string) =>
  `Automation: ${prompt.slice(0, NAME_PROMPT_LENGTH)}${prompt.length > NAME_PROMPT_LENGTH ? '...' : ''}`;

export function resolveAutomationMentions(
  root: string,
  mentions: readonly string[],
): { sourceSlugs: string[]; skillSlugs: string[] } | undefined {
  if (mentions.length === 0) return undefined;
  const sources = new Set(loadWorkspaceSources(root).map(({ config }) => config.slug));
  const skills = new Set(loadAllSkills(root).map(({ slug }) => slug));
  const sourceSlugs: string[] = [];
  const skillSlugs: string[] = [];
  for (const mention of mentions) {
    if (sources.has(mention)) sourceSlugs.push(mention);
    else if (skills.has(mention)) skillSlugs.push(mention);
    else sessionLogger().warn(`[Automations] Unknown mention: @${mention}`);
  }
  return sourceSlugs.length + skillSlugs.length > 0 ? { sourceSlugs, skillSlugs } : undefined;
}

type WithPrompts = Engine & { prompts: PromptSessions };

const ASKED = say('engine.automation.asked');
/** By its user, and not by a quit or a crash. */
const STOPPED = say('engine.automation.interrupted');

function stateAfter(failure: EngineText | undefined): AutomationRunState | undefined {
  if (failure === ASKED) return 'waiting';
  if (failure === STOPPED) return 'stopped';
  return failure === INTERRUPTED ? 'interrupted' : undefined;
}

/** How the chat of a run stands that had not come to its end: its user may have had it go on. */
export function outcomeNow(engine: Engine, sessionId: string, known: AutomationRunState | undefined) {
  const session = engine.sessions.get(sessionId);
  const wasCutShort = known === 'interrupted' || known === 'stopped';
  if (!session) return wasCutShort ? {} : ({ state: 'forgotten' } as const);
  engine.history.ensureLoaded(session);
  const hasGoneOn = session.messages.filter(({ role }) => role === 'user').length > 1;
  if (wasCutShort && !hasGoneOn) return {};
  const isAsking = engine.permissions.getOpen(session).length > 0;
  const error = isAsking ? ASKED : session.isProcessing ? undefined : failureOfTurn(engine, sessionId);
  const state = session.isProcessing && !isAsking ? 'running' : stateAfter(error);
  return { ok: !error, state, said: undefined, ...tell({ error }) };
}

/**
 * Runs a prompt that an automation hands over, and writes down what became of it. With `onStarted` the history shows
 * the run from its start on. Answers the failure, and never throws.
 */
export async function runPrompt(
  engine: WithPrompts,
  input: PromptAutomationInput,
  onStarted?: (sessionId: string) => void,
): Promise<EngineText | undefined> {
  const { workspaceRootPath: root, matcherId, prompt, automationName } = input;
  let sessionId: string | undefined;
  let error: EngineText | undefined;
  let close: (() => Promise<void>) | undefined;
  let recorded: { error?: EngineText; state?: AutomationRunState } | undefined;
  /** Does nothing where the history says so already: it keeps few entries, and a run can ask its user many times. */
  const record = async (failure?: EngineText, state = stateAfter(failure)) => {
    const isRecorded = recorded && recorded.state === state && recorded.error?.words === failure?.words;
    if (!matcherId || isRecorded) return;
    recorded = { error: failure, state };
    const entry = { ok: !failure, state, sessionId, prompt, ...tell({ error: failure }) };
    await recordHistory(root, createPromptHistoryEntry({ ...entry, matcherId }));
  };
  const onCreated = (id: string) => {
    sessionId = id;
    if (onStarted) void record(undefined, 'running').then(() => onStarted(id));
    if (!matcherId) return;
    close = openRun(
      root,
      createPromptHistoryEntry({
        matcherId,
        ok: false,
        state: 'interrupted',
        sessionId,
        prompt,
        ...tell({ error: INTERRUPTED }),
      }),
    );
  };
  // A call that waits for a permission keeps its turn open, for days if nobody looks.
  const stopWaiting = engine.signals.on('needsUser', (session) => {
    if (session.id === sessionId && engine.permissions.getOpen(session).length > 0) void record(ASKED);
  });
  const stopListening = engine.completion.add((end) => {
    if (end.sessionId !== sessionId) return;
    error = end.reason === 'interrupted' || end.reason === 'timeout' ? STOPPED : undefined;
  });
  try {
    const started = await engine.prompts.execute({ ...input, onCreated });
    error ??= failureOfTurn(engine, started.sessionId, input.mentions);
  } catch (failure) {
    // An automation on "Stop" hears its own session stop. That is no run, and must not hide the one that was.
    error = reasonOf(failure);
    if (failure instanceof AutomationDepthError) {
      sessionLogger().info(`[Automations] ${error}`);
      return error;
    }
  } finally {
    stopListening();
    stopWaiting();
  }
  if (error) sessionLogger().error(`[Automations] Failed to execute prompt action of "${automationName}": ${error}`);
  await close?.();
  await record(error);
  return error;
}

/** For whoever can't wait for the turn: answers once there is a session. */
export function startPrompt(engine: WithPrompts, input: PromptAutomationInput): Promise<{ sessionId: string }> {
  const started = Promise.withResolvers<{ sessionId: string }>();
  void runPrompt(engine, input, (sessionId) => started.resolve({ sessionId })).then((error) =>
    started.reject(error && new EngineError(error)),
  );
  return started.promise;
}

const ENDINGS: ReadonlySet<string> = new Set(['error', 'assistant', 'question-request', 'auth-request']);

/**
 * A turn that the model refused, that a quit has cut off or that had to do without a connector looks like a good one.
 */
function failureOfTurn(
  { sessions, requests, sources }: Engine,
  sessionId: string,
  mentions: readonly string[] = [],
): EngineText | undefined {
  const session = sessions.get(sessionId);
  if (!session) return undefined;
  const { messages, isTurnRunning, isProcessing, permissionMode } = session;
  if (session.pendingQuestionRequest || session.pendingAuthRequest) return ASKED;
  // In Explore a plan is all that could be made.
  if (permissionMode !== 'safe' && requests.isAwaitingPlan(session)) return ASKED;
  if (isTurnRunning && !isProcessing) return INTERRUPTED;
  const last = messages.findLast((message) => ENDINGS.has(message.role) || isStopNotice(message));
  if (last?.role === 'info') return isCutOffRecord(last) ? INTERRUPTED : STOPPED;
  if (last?.questionStatus === 'cancelled' || last?.authStatus === 'cancelled') return STOPPED;
  if (last?.role === 'error') return new EngineText(last.content, last.said);
  const missing = sources.firstMissing(session, mentions);
  return missing ? answeredWithout(missing) : undefined;
}
