import {
  canvasChanges,
  emptyCanvas,
  emptyHistory,
  findBlock,
  hasChanges,
  newBlockId,
  remember,
  stepBack,
  stepForward,
  type AirBlock,
  type AirBlockStatus,
  type AirCanvas,
  type HistoryMove,
} from '@velto/shared/air/spec';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { isWindowWorkspace, waitForTransportConnected } from '../../../lib/connection/index.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { failWith } from '../../ui/show-failure.ts';
import { CanvasAnswers, type AirOutputs } from './canvas-answers.ts';
import { draftOf, withRun, withStored, type CanvasDraft } from './canvas-draft.ts';
import { CanvasSaver } from './canvas-saver.ts';

const MAX_UNDO = 50;
export const ARRIVAL_STEP_MS = 140;
const ARRIVAL_REST_MS = 600;

export interface AirCanvasState {
  canvas: AirCanvas;
  loading: boolean;
  /** Why the canvas could not be read. It takes no edits then. */
  loadError?: string;
  outputs: AirOutputs;
  /** For blocks that have just come together, their place in the arrival. */
  arriving: Readonly<Record<string, number>>;
  canUndo: boolean;
  canRedo: boolean;
}

export type CanvasChange = (canvas: AirCanvas) => AirCanvas;
type EditListener = (before: AirCanvas, after: AirCanvas) => void;

/** The window's copy of one canvas: edits show at once, go to the engine as changes, and meet what others did. */
export class CanvasStore {
  readonly workspaceId: string;
  readonly canvasId: string;
  readonly saver: CanvasSaver;
  readonly answers: CanvasAnswers;
  readonly #listeners = new Set<() => void>();
  readonly #editListeners = new Set<EditListener>();
  /** What a block shows between asking for a run or a stop and the engine's word on it. */
  readonly #expected = new Map<string, AirBlockStatus>();
  #draft = draftOf(emptyCanvas(Date.now()));
  #history = emptyHistory();
  #gesture: string | undefined;
  #arrivalTimer: ReturnType<typeof setTimeout> | undefined;
  /** How to take in what was told while the canvas is read, which can be newer than what was read. */
  #heard: (() => void)[] | undefined;
  #isOpen = false;
  #isLoaded = false;
  #state: AirCanvasState;

  constructor(workspaceId: string, canvasId: string) {
    this.workspaceId = workspaceId;
    this.canvasId = canvasId;
    const canvas = this.#draft.edited;
    this.#state = { canvas, loading: true, outputs: {}, arriving: {}, canUndo: false, canRedo: false };
    this.answers = new CanvasAnswers(workspaceId, canvasId, (outputs) => this.#publish({ outputs }));
    this.saver = new CanvasSaver({
      read: () => this.#draft,
      write: (draft) => this.#take(draft),
      send: (changes) => desktopApi().changeAirCanvas(workspaceId, canvasId, changes),
      onFailure: (error) => failWith(i18n.t('air.toastSaveFailed'))(error),
    });
  }

  readonly getState = (): AirCanvasState => this.#state;

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Tells of this window's own edits, undone and redone ones too, and not of what others did. */
  readonly onEdit = (listener: EditListener): (() => void) => {
    this.#editListeners.add(listener);
    return () => void this.#editListeners.delete(listener);
  };

  /** Loads and follows the canvas. Ending that sends what is still unsent. */
  open(): () => void {
    const api = desktopApi();
    const hear = (workspaceId: string, canvasId: string, take: () => void) => {
      if (canvasId !== this.canvasId || !isWindowWorkspace(workspaceId)) return;
      this.#heard?.push(take);
      if (this.#isLoaded) take();
    };
    const stops = [
      api.onAirCanvasUpdated((id, { canvasId, canvas }) => hear(id, canvasId, () => this.#takePushed(canvas))),
      api.onAirBlockUpdated((id, { canvasId, block }) => hear(id, canvasId, () => this.takeRun(block))),
      api.onReconnected(() => void this.reload()),
    ];
    this.#isOpen = true;
    void this.reload();
    return () => {
      for (const stop of stops) stop();
      clearTimeout(this.#arrivalTimer);
      this.#isOpen = false;
      this.saver.leave();
    };
  }

  async reload(): Promise<void> {
    const api = desktopApi();
    const heard: (() => void)[] = (this.#heard = []);
    if (!this.#isLoaded) this.#publish({ loading: true, loadError: undefined });
    try {
      await waitForTransportConnected(api);
      const [canvas] = await Promise.all([api.getAirCanvas(this.workspaceId, this.canvasId), this.answers.readAll()]);
      const isOvertaken = this.#isLoaded && canvas.updatedAt < this.#draft.stored.updatedAt;
      this.#isLoaded = true;
      this.#take(isOvertaken ? this.#draft : withStored(this.#draft, canvas), { loading: false });
      // A run that ended meanwhile would seem to go on for ever.
      for (const take of heard) take();
    } catch (error) {
      if (this.#isOpen) failWith(i18n.t('air.toastLoadFailed'))(error);
      if (!this.#isLoaded) this.#publish({ loading: false, loadError: describeFailure(error) });
    } finally {
      if (this.#heard === heard) this.#heard = undefined;
    }
  }

  /** One step of undo, or a part of the last one if it has the same gesture. With null it is no step. */
  edit(change: CanvasChange, gesture?: string | null): boolean {
    if (!this.#isLoaded) return false;
    const before = this.#draft.edited;
    const after = change(before);
    if (!hasChanges(canvasChanges(before, after))) return false;
    if (gesture !== null) {
      this.#history = remember(this.#history, { before, after, gesture: this.#gesture ?? gesture }, MAX_UNDO);
    }
    this.#show(after);
    return true;
  }

  asOneStep<T>(edits: () => T): T {
    const outer = this.#gesture;
    this.#gesture ??= newBlockId();
    try {
      return edits();
    } finally {
      this.#gesture = outer;
    }
  }

  undo(): void {
    this.#step(stepBack(this.#history, this.#draft.edited));
  }

  redo(): void {
    this.#step(stepForward(this.#history, this.#draft.edited));
  }

  expect(blockId: string, status: AirBlockStatus | undefined): void {
    if (status) this.#expected.set(blockId, status);
    else this.#expected.delete(blockId);
    this.#take(this.#draft);
  }

  expected(blockId: string): AirBlockStatus | undefined {
    return this.#expected.get(blockId);
  }

  takeRun(block: AirBlock): void {
    // Also for one that was undone meanwhile: redone, it would seem to run for ever.
    this.#expected.delete(block.id);
    if (!findBlock(this.#draft.edited, block.id)) return;
    this.#take(withRun(this.#draft, block));
  }

  #takePushed(canvas: AirCanvas): void {
    if (canvas.updatedAt < this.#draft.stored.updatedAt) return;
    const known = new Set([...this.#draft.stored.blocks, ...this.#draft.edited.blocks].map(({ id }) => id));
    const added = canvas.blocks.filter(({ id }) => !known.has(id));
    if (added.length < 2) return this.#take(withStored(this.#draft, canvas));
    const arriving = Object.fromEntries(added.map(({ id }, index) => [id, index]));
    clearTimeout(this.#arrivalTimer);
    const duration = added.length * ARRIVAL_STEP_MS + ARRIVAL_REST_MS;
    this.#arrivalTimer = setTimeout(() => this.#publish({ arriving: {} }), duration);
    return this.#take(withStored(this.#draft, canvas), { arriving });
  }

  #step(move: HistoryMove | undefined): void {
    if (!move) return;
    this.#history = move.history;
    this.#show(move.canvas);
  }

  #show(edited: AirCanvas): void {
    const before = this.#draft.edited;
    this.#take({ ...this.#draft, edited });
    this.saver.schedule();
    for (const listener of this.#editListeners) listener(before, edited);
  }

  #take(draft: CanvasDraft, more: Partial<AirCanvasState> = {}): void {
    this.#draft = draft;
    const { past, future } = this.#history;
    const canvas = withStatuses(draft.edited, this.#expected);
    this.#publish({ canvas, canUndo: past.length > 0, canRedo: future.length > 0, ...more });
    if (this.#isOpen) this.answers.follow(draft.stored.blocks);
  }

  #publish(changes: Partial<AirCanvasState>): void {
    this.#state = { ...this.#state, ...changes };
    for (const listener of this.#listeners) listener();
  }
}

function withStatuses(canvas: AirCanvas, statuses: ReadonlyMap<string, AirBlockStatus>): AirCanvas {
  if (statuses.size === 0) return canvas;
  const blocks = canvas.blocks.map((block) => {
    const status = statuses.get(block.id);
    if (!status) return block;
    const ranAt = block.ranAt ?? (status === 'idle' ? Date.now() : undefined);
    return { ...block, status, error: undefined, startedAt: undefined, ranAt };
  });
  return { ...canvas, blocks };
}
