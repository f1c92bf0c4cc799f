import { setImmediate as nextTick } from 'node:timers/promises';
import { chatNodeOf, contextFor, isBusy, isLive, type AirBlock, type AirCanvas } from '@velto/shared/air/spec';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import { canvasKey, runKey, type Place } from '../host.ts';
import type { SessionSweep } from '../session-sweep.ts';
import { BlockRun, type RunAir, type RunBatch } from './block-run.ts';

type Air = RunAir & { inFlight: Map<string, Flight>; sweep: SessionSweep };

export interface Flight {
  run: BlockRun;
  /** The block as its run ended. */
  ended: Promise<AirBlock>;
}

/** Settles when these have ended, and no message of the chat is at work. */
async function allEnded(flights: Flight[], findMessages: () => Flight[]): Promise<void> {
  await Promise.all(flights.map(({ ended }) => ended));
  // A run of the frame goes on with the chat's next message in this very moment.
  await nextTick();
  const atWork = findMessages().filter(({ run }) => run.block.status !== 'queued');
  if (atWork.length > 0) await allEnded(atWork, findMessages);
}

/** Knows what runs: a block once at a time, after those that feed it, and the messages of a chat node in turn. */
export class BlockRuns {
  readonly #air: Air;
  readonly #inFlight: Map<string, Flight>;

  constructor(air: Air) {
    this.#air = air;
    this.#inFlight = air.inFlight;
    air.signals.on('canvasEdited', (...edit) => this.#stopTakenAway(...edit));
  }

  has = (place: Place, blockId: string): boolean => this.#inFlight.has(runKey(place, blockId));

  /** Answers at once with the block as it stands. */
  start(place: Place, blockId: string): AirBlock {
    return (this.#inFlight.get(runKey(place, blockId)) ?? this.#begin(place, blockId)).run.block;
  }

  /** Answers with the block as it stands: one that doesn't run then has another plan by now, or none. */
  acceptPlan(place: Place, blockId: string, planId: string): AirBlock {
    const run = this.#inFlight.get(runKey(place, blockId))?.run;
    run?.wait?.acceptPlan(planId);
    return run?.block ?? this.#air.canvases.requireBlock(place, blockId).block;
  }

  /** A block that runs already is waited for. */
  async runInBatch(place: Place, blockId: string, batch: RunBatch): Promise<AirBlock> {
    return (this.#inFlight.get(runKey(place, blockId)) ?? this.#begin(place, blockId, batch)).ended;
  }

  #begin(place: Place, blockId: string, batch?: RunBatch): Flight {
    const { canvas, block } = this.#air.canvases.requireBlock(place, blockId);
    const chat = batch ? undefined : chatNodeOf(canvas, blockId);
    const inFlight = (ids: string[] = []) => ids.flatMap((id) => this.#inFlight.get(runKey(place, id)) ?? []);
    const findMessages = () => inFlight(chat?.blockIds);
    const messages = findMessages();
    // The user writes on instead of accepting the plan.
    for (const other of messages) other.run.wait?.endWithPlan();
    const context = chat && this.#air.chats.hasContext(place, canvas, block) ? [] : contextFor(blockId, canvas);
    const feeders = inFlight(context.map(({ id }) => id)).filter((one) => !messages.includes(one));
    const { promise: ended, resolve } = Promise.withResolvers<AirBlock>();
    const run = new BlockRun(this.#air, place, block, batch);
    this.#inFlight.set(runKey(place, blockId), { run, ended });
    // Without the answers that are still to come it would work on old ones, or on none.
    for (const feeder of feeders) {
      void feeder.ended.then(({ status }) => {
        if (status !== 'done') run.abandon();
      });
    }
    const ahead = [...messages, ...feeders];
    void run.run(ahead.length > 0 ? allEnded(ahead, findMessages) : undefined).then(() => {
      resolve(run.block);
      this.#end(place, run, { isChat: chat !== undefined, isBatch: batch !== undefined });
    });
    return { run, ended };
  }

  #end(place: Place, { block, sessionId }: BlockRun, { isChat, isBatch }: { isChat: boolean; isBatch: boolean }): void {
    const { host, activeNodes, sweep } = this.#air;
    const key = runKey(place, block.id);
    this.#inFlight.delete(key);
    const leave = () => {
      if (!this.#inFlight.has(key)) activeNodes.end(key, block);
    };
    if (sessionId && !isChat) host.restSession(sessionId);
    sweep.nowAndThen(place.workspace);
    if (isBatch || !sessionId || !host.sessionHasLiveBackgroundTasks(sessionId)) return leave();
    activeNodes.setStatus(key, 'running');
    const unsubscribe = host.onBackgroundTasksDrained((drainedId) => {
      if (drainedId !== sessionId) return;
      unsubscribe();
      leave();
    });
  }

  async cancel(place: Place, blockId: string): Promise<AirBlock> {
    const flight = this.#inFlight.get(runKey(place, blockId));
    if (flight) return stop(flight);
    const { host, canvases, activeNodes } = this.#air;
    const { block } = canvases.requireBlock(place, blockId);
    // A stop that comes after the answer takes nothing back; the window has shown it as stopped, and is told again.
    const stopped = { status: 'idle', startedAt: undefined, ranAt: block.ranAt ?? Date.now() } as const;
    const settled = canvases.report(place, block, isBusy(block.status) ? stopped : {});
    activeNodes.end(runKey(place, blockId), settled);
    const { sessionId } = block;
    const isInUse = [...this.#inFlight.values()].some(({ run }) => run.sessionId === sessionId);
    if (sessionId && !isInUse) await host.cancelProcessing(sessionId, true, { userStop: true });
    return settled;
  }

  #flightsUnder(keyPrefix: string): Flight[] {
    return [...this.#inFlight].filter(([key]) => key.startsWith(keyPrefix)).map(([, flight]) => flight);
  }

  async cancelAll(place: Place): Promise<void> {
    await Promise.all(this.#flightsUnder(canvasKey(place)).map(stop));
  }

  /** A run whose block was binned or undone would go on where nobody can stop it. An agent may bin its own block. */
  #stopTakenAway(place: Place, before: AirCanvas, after: AirCanvas, editorId?: string): void {
    const isShown = (canvas: AirCanvas, id: string) => canvas.blocks.some((block) => block.id === id && isLive(block));
    for (const flight of this.#flightsUnder(canvasKey(place))) {
      const { id } = flight.run.block;
      if (id === editorId || !isShown(before, id) || isShown(after, id)) continue;
      stop(flight).catch((error: unknown) => sessionLogger().warn('[Air] A binned block runs on:', error));
    }
  }

  abandon(keyPrefix: string): void {
    for (const { run } of this.#flightsUnder(keyPrefix)) run.abandon();
  }
}

async function stop({ run, ended }: Flight): Promise<AirBlock> {
  await run.stop();
  return ended;
}
