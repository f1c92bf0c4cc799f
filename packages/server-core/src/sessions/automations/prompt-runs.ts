import { createPromptHistoryEntry } from '@velto/shared/automations/history/entries';
import { INTERRUPTED, openRun } from '@velto/shared/automations/history/open-runs';
import { recordHistory } from '@velto/shared/automations/history/store';
import { messageOf } from '@velto/shared/utils/message-of';
import { sessionLogger } from '../runtime-hooks.ts';
import { answeredWithout } from '../sources/session-sources.ts';
import type { SessionTurns } from '../turns/session-turns.ts';
import { AutomationDepthError, type PromptAutomationInput, type PromptSessions } from './prompt-sessions.ts';

type Engine = SessionTurns & { prompts: PromptSessions };

const ASKED = 'The agent asked you something. Its chat waits for your answer.';

/**
 * Runs a prompt that an automation hands over, and writes down what became of it. With `onStarted` the history shows
 * the run from its start on. Answers the failure, and never throws.
 */
export async function runPrompt(
  engine: Engine,
  input: PromptAutomationInput,
  onStarted?: (sessionId: string) => void,
): Promise<string | undefined> {
  const { workspaceRootPath: root, matcherId, prompt, automationName } = input;
  let sessionId: string | undefined;
  let error: string | undefined;
  let close: (() => Promise<void>) | undefined;
  let recorded: { error?: string } | undefined;
  /** Does nothing where the history says so already: it keeps few entries, and a run can ask its user many times. */
  const record = async (failure?: string) => {
    if (!matcherId || (recorded && recorded.error === failure)) return;
    recorded = { error: failure };
    const entry = { ok: !failure, sessionId, prompt, error: failure };
    await recordHistory(root, createPromptHistoryEntry({ ...entry, matcherId }));
  };
  const onCreated = (id: string) => {
    sessionId = id;
    if (onStarted) void record().then(() => onStarted(id));
    if (!matcherId) return;
    close = openRun(root, createPromptHistoryEntry({ matcherId, ok: false, sessionId, prompt, error: INTERRUPTED }));
  };
  // A call that waits for a permission keeps its turn open, for days if nobody looks.
  const stopWaiting = engine.signals.on('needsUser', (session) => {
    if (session.id === sessionId && engine.permissions.getOpen(session).length > 0) void record(ASKED);
  });
  const stopListening = engine.completion.add((end) => {
    if (end.sessionId !== sessionId) return;
    error = end.reason === 'interrupted' || end.reason === 'timeout' ? INTERRUPTED : undefined;
  });
  try {
    const started = await engine.prompts.execute({ ...input, onCreated });
    error ??= failureOfTurn(engine, started.sessionId, input.mentions);
  } catch (failure) {
    // An automation on "Stop" hears its own session stop. That is no run, and must not hide the one that was.
    error = messageOf(failure);
    if (failure instanceof AutomationDepthError) {
      sessionLogger().info(`[Automations] ${error}`);
      return error;
    }
  } finally {
    stopListening();
    stopWaiting();
  }
  if (error) sessionLogger().error(`[Automations] Failed to execute prompt action of "${automationName}":`, error);
  await close?.();
  await record(error);
  return error;
}

/** For whoever can't wait for the turn: answers once there is a session. */
export function startPrompt(engine: Engine, input: PromptAutomationInput): Promise<{ sessionId: string }> {
  const started = Promise.withResolvers<{ sessionId: string }>();
  void runPrompt(engine, input, (sessionId) => started.resolve({ sessionId })).then((error) =>
    started.reject(new Error(error)),
  );
  return started.promise;
}

/**
 * A turn that the model refused, that a quit has cut off or that had to do without a connector looks like a good one.
 */
function failureOfTurn(
  { sessions, requests, sources }: Engine,
  sessionId: string,
  mentions: readonly string[] = [],
): string | undefined {
  const session = sessions.get(sessionId);
  if (!session) return undefined;
  const { messages, isTurnRunning, isProcessing, permissionMode } = session;
  if (session.pendingQuestionRequest || session.pendingAuthRequest) return ASKED;
  // In Explore a plan is all that could be made.
  if (permissionMode !== 'safe' && requests.isAwaitingPlan(session)) return ASKED;
  if (isTurnRunning && !isProcessing) return INTERRUPTED;
  const last = messages.findLast(({ role }) => role === 'error' || role === 'assistant');
  if (last?.role === 'error') return last.content;
  const missing = sources.firstMissing(session, mentions);
  return missing && answeredWithout(missing).words;
}
