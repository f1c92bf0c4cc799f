/*
 * Starts one process for each chat turn or single question and reads its lines until they end. A
 * chat's lines pass through the adapter, which also remembers the conversation to resume; a
 * question's lines are joined into one JSON answer. Chat failures come out as events, so that the
 * turn still completes, while failures of a question are thrown. The current turn and the open
 * questions are kept apart: an abort stops the turn alone, destroying the agent stops both.
 */
import { existsSync } from 'node:fs';
import { engineError, EngineError, type EngineText, quote, say, tell } from '../../i18n/say.ts';
import { buildProgramEnv } from '../backend/program-environment.ts';
import type { AgentAttachment, AgentEvent, BackendConfig, LLMQueryRequest, LLMQueryResult } from '../backend/types.ts';
import { BaseAgent } from '../base-agent.ts';
import { buildTextPrompt } from '../claude/turn/user-message.ts';
import { LLM_QUERY_TIMEOUT_MS } from '../session-tools/call-llm/request.ts';
import { chatArgs, queryArgs } from './command-line.ts';
import { CursorRun } from './cursor-run.ts';
import { CursorEventAdapter, parseRecord, usageOf } from './event-adapter.ts';
import { CURSOR_INSTALL_PAGE, findCursorAgent } from './installed-agent.ts';

/** The program says nothing while one of its commands runs, which may be a long build. */
const TURN_SILENCE_MS = 30 * 60_000;

/** Cursor's program has no way to ask, so a chat in Ask mode would promise what doesn't happen. */
const ASKS_NOBODY: AgentEvent = {
  type: 'info',
  ...tell({ message: say('engine.notice.asksNobody') }),
  level: 'warning',
};

/** Runs the user's own Cursor agent once for each turn. It brings its own tools and its own sign-in. */
export class CursorAgent extends BaseAgent {
  protected readonly backendName = 'Cursor';
  readonly #adapter = new CursorEventAdapter();
  readonly #queries = new Set<CursorRun>();
  /**
   * Set only while a turn's program is being read; isProcessing() depends on it.
   */
  #turn: CursorRun | undefined;
  #hasToldThatItDecides = false;

  constructor(config: BackendConfig) {
    super(config, 'auto');
  }

  protected async *chatImpl(message: string, attachments?: AgentAttachment[]): AsyncGenerator<AgentEvent> {
    const program = findCursorAgent();
    if (!program) return yield* failed(say('engine.cursor.install', { page: CURSOR_INSTALL_PAGE }));
    // Node reports a missing working folder as if the program itself were missing, so the folder
    // is checked before the start.
    if (!existsSync(this.shellFolder)) return yield* failed(say('engine.folder.notFound', { path: this.shellFolder }));
    const resumeSessionId = this.#adapter.getCursorSessionId();
    // The program's conversation is known only to this agent; a later one has to tell what was said.
    const earlier = resumeSessionId ? null : this.buildRecoveryContext();
    const prompt = `${earlier ?? ''}${buildTextPrompt([], message, attachments)}`;
    const mode = this.permissionManager.getPermissionMode();
    if (mode === 'ask' && !this.#hasToldThatItDecides) yield ASKS_NOBODY;
    // Set after the notice has been handed over, and kept for the agent's lifetime even if the
    // mode changes and comes back.
    this.#hasToldThatItDecides ||= mode === 'ask';
    const command = { prompt, mode, model: this._model, workspace: this.shellFolder, resumeSessionId };
    this.#adapter.startTurn();
    const run = this.#run([...program, ...chatArgs(command)], TURN_SILENCE_MS);
    this.#turn = run;
    try {
      yield* this.#read(run);
    } finally {
      // Also reached when the reader gives up in the middle of a turn. After a normal end it does
      // nothing, because the lines are complete.
      run.stop();
      // After an abort a new turn may have begun before this one gets here; its run must not be
      // cleared.
      if (this.#turn === run) this.#turn = undefined;
    }
  }

  async *#read(run: CursorRun): AsyncGenerator<AgentEvent> {
    let hasResult = false;
    for await (const line of run.lines()) {
      const event = parseRecord(line);
      // A bad line is skipped rather than ending the turn.
      if (event) yield* this.#adapter.adaptEvent(event);
      else this.debug(`[cursor] Skipping a line that is not JSON: ${line.slice(0, 200)}`);
      if (event?.type !== 'result') continue;
      hasResult = true;
      // Reading goes on, so the turn ends when the program exits or, if it stays, when the grace
      // period is over.
      run.leaveSoon();
    }
    // Once a result has come, a bad exit code no longer matters. A stopped run ends silently,
    // since the stop was asked for.
    if (!hasResult && !run.isStopped) yield* failed(run.failure ?? say('engine.cursor.unreadable'));
  }

  #run(words: string[], silenceLimitMs: number): CursorRun {
    const env = buildProgramEnv(this.config.envOverrides);
    return new CursorRun(words, { cwd: this.shellFolder, env, silenceLimitMs });
  }

  isProcessing(): boolean {
    return this.#turn !== undefined;
  }

  forceAbort(): void {
    this.#turn?.stop();
    // Cleared here as well, so that isProcessing() is false at once and not only when the
    // generator has wound up.
    this.#turn = undefined;
  }

  override respondToPermission(): void {
    this.debug('[cursor] respondToPermission ignored: the CLI decides by flag, not by prompt');
  }

  async runMiniCompletion(prompt: string): Promise<string | null> {
    return (await this.queryLlm({ prompt })).text || null;
  }

  /**
   * Resolves with the answer's text, which may be empty, and rejects if there is no readable
   * answer or the answer reports an error. The system prompt is put in front of the question, as
   * the command has no separate place for it.
   */
  async queryLlm({ prompt, systemPrompt, model = this._model }: LLMQueryRequest): Promise<LLMQueryResult> {
    const program = findCursorAgent();
    if (!program) throw engineError('engine.cursor.notInstalled');
    const run = this.#run(
      [...program, ...queryArgs(systemPrompt ? `${systemPrompt}\n\n${prompt}` : prompt, model)],
      LLM_QUERY_TIMEOUT_MS,
    );
    this.#queries.add(run);
    let output = '';
    for await (const line of run.lines()) {
      // The answer may be spread over several lines. Line breaks between JSON's parts carry no
      // meaning, so "{", "\"result\":\"A title\"" and "}" can be joined without them, and the
      // first time the whole parses the program is allowed to leave.
      output += line;
      if (parseRecord(output)) run.leaveSoon();
    }
    this.#queries.delete(run);
    const answer = parseRecord(output);
    const complaint = run.stderr.trim();
    // What the program wrote to stderr says more than the run's own failure, so it goes first.
    if (!answer) throw new EngineError(complaint ? quote(complaint) : (run.failure ?? say('engine.cursor.unreadable')));
    const text = typeof answer.result === 'string' ? answer.result : '';
    if (answer.is_error) throw text ? new Error(text) : engineError('engine.cursor.reportedError');
    const usage = usageOf(answer);
    return { text, model, ...(usage && { inputTokens: usage.inputTokens, outputTokens: usage.outputTokens }) };
  }

  override destroy(): void {
    this.forceAbort();
    // Ends each question's lines; one that has no full answer by then rejects.
    for (const query of this.#queries) query.stop();
    super.destroy();
  }
}

/**
 * The closing event is needed after the error too, so that a turn that never started still ends
 * for its reader.
 */
function* failed(message: EngineText): Generator<AgentEvent> {
  yield { type: 'error', ...tell({ message }) };
  yield { type: 'complete' };
}
