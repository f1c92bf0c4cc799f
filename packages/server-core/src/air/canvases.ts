import {
  applyCanvasChanges,
  findBlock,
  isBusy,
  keepHeight,
  readAnswer,
  type AirBlock,
  type AirCanvas,
  type CanvasChanges,
} from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import * as storage from '@velto/shared/air/storage/index';
import { createKeyedMutex } from '@velto/shared/utils/keyed-mutex';
import type { SessionEvents } from '../sessions/events.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { Signals } from '../sessions/signals.ts';
import type { ActiveNodes } from './active-nodes.ts';
import { dropLostSchedules, dropSchedulesOf } from './frame-schedules.ts';
import { type AirHost, canvasKey, type Place, runKey } from './host.ts';
import { isOwnChat, leftBehind, withOwnChats } from './own-chats.ts';
import { withEngineFields } from './save-rules.ts';

/** What every part of the canvas stands on. */
export interface AirGround {
  host: AirHost;
  push: SessionEvents['push'];
  activeNodes: ActiveNodes;
  /** By `runKey`, what runs. */
  inFlight: ReadonlyMap<string, unknown>;
  signals: Signals<AirSignals>;
}

export interface AirSignals {
  /** A window, or the agent of a block, made another canvas of the one before. */
  canvasEdited: [place: Place, before: AirCanvas, after: AirCanvas, editorId?: string];
}

/** Every read and change of a canvas is one step without a pause, and nobody is told of it before it is on the disk. */
export class Canvases {
  readonly #air: AirGround;
  readonly #telling = createKeyedMutex();
  readonly #pruned = new Set<string>();

  constructor(air: AirGround) {
    this.#air = air;
  }

  load = (place: Place): AirCanvas =>
    withOwnChats(storage.loadCanvas(place.workspace.rootPath, place.canvasId), (sessionId) =>
      isOwnChat(this.#air.host, place, sessionId),
    );

  require(place: Place): AirCanvas {
    const { workspace, canvasId } = place;
    if (!storage.canvasExists(workspace.rootPath, canvasId)) throw new Error(`Air: there is no canvas ${canvasId}.`);
    return this.load(place);
  }

  requireBlock(place: Place, blockId: string): { canvas: AirCanvas; block: AirBlock } {
    const canvas = this.load(place);
    const block = findBlock(canvas, blockId);
    if (!block) throw new Error(`Air: no block ${blockId} on this canvas`);
    return { canvas, block };
  }

  write(place: Place, canvas: AirCanvas): AirCanvas {
    const saved = storage.saveCanvas(place.workspace.rootPath, place.canvasId, { ...canvas, updatedAt: Date.now() });
    this.#air.activeNodes.refreshIdentity(place, saved);
    return saved;
  }

  /** Settles when all that was changed on the canvas until now is on the disk; rejects when it is not. */
  written = ({ workspace, canvasId }: Place): Promise<void> => storage.canvasWritten(workspace.rootPath, canvasId);

  /** Tells windows of changes in their order, once they are on the disk; rejects when they could not be written. */
  tell(place: Place, push: () => void): Promise<void> {
    const written = this.written(place);
    return this.#telling(canvasKey(place), () => written.then(push));
  }

  announce(place: Place, canvas = this.load(place)): Promise<void> {
    const { workspace, canvasId } = place;
    this.#air.activeNodes.refreshIdentity(place, canvas);
    return this.tell(place, () =>
      this.#air.push('air:canvasUpdated', workspace.id, workspace.id, { canvasId, canvas }),
    );
  }

  /** The canvas as a window gets it: only what really runs is shown as running. */
  open(place: Place): AirCanvas {
    const stored = this.load(place);
    const settled = this.#settle(place, withOwnAnswers(place, stored));
    // Once only: later on, a block that is gone can still be brought back by some window's redo.
    if (!this.#pruned.has(canvasKey(place)) && storage.canvasExists(place.workspace.rootPath, place.canvasId)) {
      this.#prune(place, stored);
      this.#pruned.add(canvasKey(place));
    }
    return settled === stored ? stored : this.write(place, settled);
  }

  save(place: Place, incoming: AirCanvas): AirCanvas {
    if (!storage.isStoredCanvas(incoming)) throw new Error('Air: that is no canvas.');
    const saved = this.accept(place, this.load(place), incoming);
    this.#prune(place, saved);
    return saved;
  }

  change(place: Place, changes: CanvasChanges): AirCanvas {
    const stored = this.require(place);
    this.#pruned.add(canvasKey(place));
    return this.accept(place, stored, applyCanvasChanges(stored, changes));
  }

  /** Saves what a window, or the agent of a block, made of the stored canvas. */
  accept(place: Place, stored: AirCanvas, edited: AirCanvas, editorId?: string): AirCanvas {
    const checked = storage.toCanvas(edited, place.canvasId, Date.now());
    const merged = withEngineFields(stored, checked, (blockId) => this.#air.inFlight.has(runKey(place, blockId)));
    const saved = this.write(place, this.#settle(place, merged));
    this.#air.signals.raise('canvasEdited', place, stored, saved, editorId);
    return saved;
  }

  /** A schedule that is left behind would fail at each of its times. */
  async destroy(place: Place): Promise<void> {
    const { workspace, canvasId } = place;
    await storage.destroyCanvas(workspace.rootPath, canvasId);
    await this.#dropSchedules(place, () => dropSchedulesOf(workspace.rootPath, canvasId));
  }

  /** For changes that no window made: a window removes the schedules itself, so that its undo can bring them back. */
  dropSchedulesLostSince(place: Place, before: AirCanvas): Promise<void> {
    return this.#dropSchedules(place, () => dropLostSchedules(place.workspace.rootPath, before, this.load(place)));
  }

  async #dropSchedules({ workspace: { rootPath: root } }: Place, drop: () => Promise<boolean>): Promise<void> {
    try {
      if (await drop()) this.#air.host.notifyConfigFileChange(root, 'automations.json');
    } catch (error) {
      // The canvas is saved. An automations file that is damaged runs nothing, and says so on its own page.
      sessionLogger().warn('[Air] Schedules did not go with their frames:', error);
    }
  }

  /**
   * Changes only these fields, so that what was edited during the run stays. An undefined one is removed. Who has to
   * know that it was saved waits for `written`.
   */
  report(place: Place, known: AirBlock, fields: Partial<AirBlock>): AirBlock {
    const canvas = this.load(place);
    const stored = findBlock(canvas, known.id);
    const block = compact({ ...(stored ?? known), ...fields });
    if (stored) this.write(place, { ...canvas, blocks: canvas.blocks.with(canvas.blocks.indexOf(stored), block) });
    this.tell(place, () => this.announceBlock(place, block)).catch((error: unknown) =>
      sessionLogger().warn('[Air] The state of a block was not saved:', error),
    );
    return block;
  }

  announceBlock({ workspace, canvasId }: Place, block: AirBlock): void {
    this.#air.push('air:blockUpdated', workspace.id, workspace.id, { canvasId, block });
  }

  #prune({ workspace, canvasId }: Place, { blocks }: AirCanvas): void {
    const ids = blocks.map(({ id }) => id);
    storage.pruneBlockOutputs(workspace.rootPath, canvasId, ids);
  }

  #settle(place: Place, canvas: AirCanvas): AirCanvas {
    const isStale = ({ id, status }: AirBlock) => isBusy(status) && !this.#air.inFlight.has(runKey(place, id));
    if (!canvas.blocks.some(isStale)) return canvas;
    return { ...canvas, blocks: canvas.blocks.map((block) => (isStale(block) ? settled(place, block) : block)) };
  }
}

/** Git leaves them out, and a canvas can be in it all the same. */
function withOwnAnswers({ workspace, canvasId }: Place, canvas: AirCanvas): AirCanvas {
  const answered = new Set(storage.listAnsweredBlockIds(workspace.rootPath, canvasId));
  const isMissing = ({ id, status, sessionId }: AirBlock) => status === 'done' && sessionId && !answered.has(id);
  if (!canvas.blocks.some(isMissing)) return canvas;
  return { ...canvas, blocks: canvas.blocks.map((block) => (isMissing(block) ? leftBehind(block) : block)) };
}

/** The block's run may have stored an answer just before the process ended, or while the block was off the canvas. */
function settled({ workspace, canvasId }: Place, { startedAt, ...block }: AirBlock): AirBlock {
  const output = storage.readBlockOutput(workspace.rootPath, canvasId, block.id);
  if (startedAt === undefined) return { ...block, status: 'idle' };
  if (!output || output.completedAt < startedAt) {
    logCutRun(workspace.rootPath, canvasId, block, startedAt);
    return { ...block, status: 'idle', ranAt: block.ranAt ?? Date.now() };
  }
  const { artefact, code } = readAnswer(output.text);
  return compact({
    ...block,
    status: 'done',
    ranAt: output.completedAt,
    sessionId: output.sessionId,
    artefact: keepHeight(artefact, block.artefact),
    code,
  });
}

/** A run that ended with the process could not log itself. How long it lasted, nobody knows. */
function logCutRun(
  root: string,
  canvasId: string,
  { id, prompt, sessionId, model }: AirBlock,
  startedAt: number,
): void {
  if (storage.readRunLog(root, canvasId).some((run) => run.blockId === id && run.startedAt === startedAt)) return;
  storage.appendRun(root, canvasId, { blockId: id, startedAt, ms: 0, sessionId, prompt, model, outcome: 'cancelled' });
}
