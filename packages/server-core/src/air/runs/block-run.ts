/*
 * Takes one block through one run: it waits behind the runs ahead, opens a session, sends the
 * prompt, waits for the answer, then stores and logs it. The block field is replaced with each
 * report to the canvases, so it holds the state that later steps and BlockRuns read. One abort
 * signal is shared by the queue, the steps before sending and the AnswerWait. Whichever way a run
 * ends, run() settles with the outcome on the block, since BlockRuns resolves its flight from
 * there.
 */
import {
  blockTitle,
  findBlock,
  keepHeight,
  readAnswer,
  type AirBlock,
  type AirRunRecord,
  type AirWaitStatus,
} from '@velto/shared/air/spec';
import type { PriceList } from '@velto/shared/air/pricing/index';
import { compact } from '@velto/shared/utils/compact';
import { appendRun, keepAnswerAsVersion, writeBlockOutput } from '@velto/shared/air/storage/index';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { tellsOfClearing } from '@velto/shared/sessions/command-notices';
import { reasonOf, tell } from '@velto/shared/i18n/say';
import { messageOf } from '@velto/shared/utils/message-of';
import { monotonic, isCommand, needsBriefing } from '../../sessions/records/message-records.ts';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import { noteOnUnseen } from '../../sessions/turns/notes-for-agents.ts';
import { canvasToolCallbacks } from '../canvas-tools.ts';
import type { AirGround, Canvases } from '../canvases.ts';
import { runKey, type Place } from '../host.ts';
import { snapshotEntities } from '../made-entities.ts';
import { summonColleagues } from '../summon.ts';
import { AnswerWait, type Answer } from './answer-wait.ts';
import type { ChatSessions } from './chat-sessions.ts';
import { createBlockSession } from '../block-session.ts';
import { buildNextMessage, buildPrompt } from './prompt.ts';
import { receiptsOf, type Receipts } from './receipts.ts';

export type RunAir = AirGround & { canvases: Canvases; chats: ChatSessions; prices: PriceList };

/** The job that a block runs in. Such a block always gets a session of its own. */
export interface RunBatch extends Pick<CreateSessionOptions, 'triggeredBy'> {
  /**
   * Both ids go into the run record, as runBatchId and runGroupId.
   */
  id: string;
  groupId?: string;
}

/** One run of one block, from its place in the queue to its answer. */
export class BlockRun {
  /** As it was last reported. */
  block: AirBlock;
  sessionId: string | undefined;
  /**
   * Set just before the message is sent. Until then there is no turn to cancel, which is how
   * stop() tells, and no plan to accept.
   */
  wait: AnswerWait | undefined;
  readonly #air: RunAir;
  readonly #place: Place;
  readonly #batch: RunBatch | undefined;
  readonly #stop = new AbortController();
  /**
   * Stays Infinity for a run that never queued, so no message is late enough to count as unseen in
   * #ask.
   */
  #queuedAt = Infinity;
  #startedAt: number | undefined;
  #prompt = '';

  constructor(air: RunAir, place: Place, block: AirBlock, batch?: RunBatch) {
    this.#air = air;
    this.#place = place;
    this.block = block;
    this.#batch = batch;
  }

  /** Never fails: what goes wrong is told on the block. */
  async run(ahead?: Promise<unknown>): Promise<void> {
    try {
      if (ahead) await this.#queueBehind(ahead);
      const hasAnswer = !this.#stop.signal.aborted && (await this.#ask());
      if (!hasAnswer) this.#endStopped();
      // Awaited inside the try, so that an answer that could not be saved ends as a failure.
      await this.#air.canvases.written(this.#place);
    } catch (error) {
      await this.#endFailed(error);
    }
  }

  async stop(): Promise<void> {
    try {
      // The engine is told first: if that throws, the signal is not aborted, the run goes on
      // waiting, and the caller gets the error.
      if (this.wait && this.sessionId) await this.#air.host.cancelProcessing(this.sessionId, true, { userStop: true });
      this.abandon();
    } catch (error) {
      this.#report({ status: 'error', error: `Could not stop this message: ${messageOf(error)}` });
      throw error;
    }
  }

  /**
   * Ends the wait but does not cancel a turn that is already at work; stop() does that as well.
   */
  abandon(): void {
    this.#stop.abort();
  }

  /**
   * Clears what was said for an earlier state unless the new fields bring their own.
   */
  #report(fields: Partial<AirBlock>): void {
    this.block = this.#air.canvases.report(this.#place, this.block, { said: undefined, ...fields });
  }

  async #queueBehind(ahead: Promise<unknown>): Promise<void> {
    this.#queuedAt = monotonic();
    this.#report({ status: 'queued', error: undefined });
    const stopped = new Promise((resolve) => this.#stop.signal.addEventListener('abort', resolve));
    // A stop frees the run from the queue at once, without waiting for those ahead; run() then
    // skips #ask.
    await Promise.race([ahead, stopped]);
  }

  /** False when it was stopped. */
  async #ask(): Promise<boolean> {
    const { host, canvases, chats, activeNodes, prices } = this.#air;
    const place = this.#place;
    const { workspace } = place;
    const root = workspace.rootPath;
    const { signal } = this.#stop;
    // Loaded only now, after the queue, so that the prompt is built on the answers of those ahead
    // and on edits made meanwhile.
    const canvas = canvases.load(place);
    const block = findBlock(canvas, this.block.id);
    // The block was deleted while it waited in the queue.
    if (!block || (this.block.status === 'queued' && block.deletedAt !== undefined)) return false;
    this.#startedAt = Date.now();
    this.#prompt = block.prompt;
    this.#report({ status: 'running', error: undefined, startedAt: this.#startedAt });
    activeNodes.add(place, canvas, block.id);
    // An answer that could not be kept would cost all the same.
    await canvases.written(place);
    // A stop may come during any await, so the signal is looked at again before the work goes on.
    if (signal.aborted) return false;
    // Has to be taken before the message is sent, or what the agent makes would count as there
    // already.
    const before = snapshotEntities(root);

    const { triggeredBy } = this.#batch ?? {};
    const create = () => createBlockSession(host, place, block, blockTitle(block), { triggeredBy });
    // A batch creates its session right here; otherwise the function is handed over uncalled, for
    // the chat to use.
    const { id: sessionId, messages } = await (this.#batch ? create() : chats.open(place, canvas, block, create));
    this.sessionId = sessionId;
    const { context: briefing, setup } = await summonColleagues(host, { sessionId, workspace, message: block.prompt });
    if (signal.aborted) return false;
    this.#report({ sessionId });
    if (setup) await this.#changeSetup(setup);

    // A warmed session, or one whose first message failed, knows nothing of the canvas yet; a cleared one no more.
    const message = needsBriefing(messages, block.prompt)
      ? buildPrompt(canvas, block, root)
      : buildNextMessage(canvas, block);
    // What came into the chat while this message queued was not before the user when writing it. A
    // command is sent without this note.
    const note = noteOnUnseen(messages.filter(({ timestamp }) => timestamp >= this.#queuedAt));
    const context = [briefing, !isCommand(message) && note].filter(Boolean).join('\n\n') || undefined;
    // The answer brings the messages of the whole session, and only those with other ids than
    // these belong to this run.
    const earlier = new Set(messages.map(({ id }) => id));
    host.setSessionToolCallbacks(sessionId, canvasToolCallbacks(canvases, place, block.id));
    this.wait = new AnswerWait(host, sessionId, (status) => this.#setStatus(status));
    const askedModel = host.getSessionModel(sessionId);
    const answer = await this.wait.ask(message, context, signal);
    // The message may have been "/model haiku".
    const model = host.getSessionModel(sessionId);
    // Comes before the check for a stop, so a model that was changed in a stopped run is kept too.
    if (model && model !== askedModel) await this.#changeModel(model);
    if (answer === 'stopped') return false;
    const own = answer.messages.filter(({ id }) => !earlier.has(id));
    this.#endAnswered(answer, own.some(tellsOfClearing), receiptsOf(own, { root, sessionId, before, prices }));
    return true;
  }

  /** The next message is sent with the settings of this one, and would go to another provider than the colleague's. */
  #changeSetup(setup: Partial<AirBlock>): Promise<void> {
    const { canvases, chats } = this.#air;
    this.#report(setup);
    // After the report, because that has put the new settings on this.block.
    chats.recordSettings(this.#place, this.block);
    return canvases.announce(this.#place);
  }

  /** A message that waits already was written under the old model, and would go back to it in a session of its own. */
  #changeModel(model: string): Promise<void> {
    const { canvases, chats } = this.#air;
    const waiting = this.#batch ? [] : chats.waitingIn(this.#place, this.block);
    // Has to run before #changeSetup, which overwrites the model compared here. With this block on
    // A and a change to B, a waiting message on A goes to B, while one on C stays.
    for (const other of waiting) if (other.model === this.block.model) canvases.report(this.#place, other, { model });
    return this.#changeSetup({ model });
  }

  #setStatus(status: AirWaitStatus | 'running'): void {
    // A status that comes after the stop must not show the block as at work again.
    if (status === this.block.status || this.#stop.signal.aborted) return;
    this.#report({ status });
    this.#air.activeNodes.setStatus(runKey(this.#place, this.block.id), status);
  }

  #endAnswered(answer: Answer, clearsMemory: boolean, { made, usedSources, toolCostUsd }: Receipts): void {
    const { text, usage: ofModel } = answer;
    const { workspace, canvasId } = this.#place;
    const { id: blockId, llmConnection, permissionMode } = this.block;
    const completedAt = Date.now();
    // Before the new output is written, while the stored block still stands for the last answer.
    this.#keepLastAnswer();
    const output = { blockId, text, sessionId: this.sessionId, completedAt, ...(clearsMemory && { clearsMemory }) };
    writeBlockOutput(workspace.rootPath, canvasId, output);
    // Replaces the time AnswerWait measured, which starts only at the message: this one includes
    // opening the session and summoning colleagues, but not the queue.
    const ms = completedAt - (this.#startedAt ?? completedAt);
    const usage = ofModel && compact({ ...ofModel, ms, toolCostUsd });
    const { artefact, code } = readAnswer(text);
    const { perRun: _, ...figures } = usage ?? {};
    this.#log({ outcome: 'done', answer: text, llmConnection, permissionMode, ...figures });
    this.#report({
      status: 'done',
      ranAt: completedAt,
      startedAt: undefined,
      usage,
      made,
      usedSources,
      artefact: keepHeight(artefact, this.#stored().artefact),
      code,
    });
  }

  /** With what was edited during the run. */
  #stored(): AirBlock {
    // Falls back to the block as last reported when the canvas no longer has it.
    return findBlock(this.#air.canvases.load(this.#place), this.block.id) ?? this.block;
  }

  #keepLastAnswer(): void {
    const { workspace, canvasId } = this.#place;
    try {
      keepAnswerAsVersion(workspace.rootPath, canvasId, this.#stored());
    } catch (error) {
      // Only a warning, since a version that could not be kept must not cost the new answer.
      sessionLogger().warn('[Air] The last answer was not kept as a version:', error);
    }
  }

  #endStopped(): void {
    this.#log({ outcome: 'cancelled' });
    // A block that ran before keeps its old time; one stopped in its first run gets the present
    // one.
    this.#report({ status: 'idle', startedAt: undefined, ranAt: this.block.ranAt ?? Date.now() });
  }

  async #endFailed(error: unknown): Promise<void> {
    const told = tell({ error: reasonOf(error) });
    this.#log({ outcome: 'error', ...told });
    const fields = { status: 'error', ...told, startedAt: undefined, ranAt: Date.now() } as const;
    try {
      this.#report(fields);
      await this.#air.canvases.written(this.#place);
    } catch (failure) {
      sessionLogger().error('[Air] A failed run was not saved:', failure);
      // When even the failure cannot be saved, the block is set in memory and announced, so that
      // it doesn't seem to run on, and runs waiting for its answer see the error and are
      // abandoned.
      this.block = compact({ ...this.block, ...fields });
      this.#air.canvases.announceBlock(this.#place, this.block);
    }
  }

  #log(fields: Partial<AirRunRecord> & Pick<AirRunRecord, 'outcome'>): void {
    const { sessionId } = this;
    const startedAt = this.#startedAt;
    // A run that was stopped in the queue never began, and leaves no record.
    if (startedAt === undefined) return;
    // The time is held at zero or more in case the clock was set back. The fields come last, so
    // they win over the values gathered here.
    appendRun(this.#place.workspace.rootPath, this.#place.canvasId, {
      blockId: this.block.id,
      startedAt,
      ms: Math.max(0, Date.now() - startedAt),
      sessionId,
      prompt: this.#prompt,
      runBatchId: this.#batch?.id,
      runGroupId: this.#batch?.groupId,
      model: this.block.model ?? (sessionId && this.#air.host.getSessionModel(sessionId)),
      ...fields,
    });
  }
}
