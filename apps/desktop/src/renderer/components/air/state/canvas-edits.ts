/*
 * Turns the user's actions on a canvas into changes: functions that build the next canvas from the
 * current one, which the store is given to run. Apart from duplicates, new records get their id
 * and creation time before the change runs, so that the id can be handed back at once. Some edits
 * pass a gesture along, by which the store can tell which of them belong to one step of undo. Only
 * duplicating has work left after the edit, as the answers of the copies are fetched in the
 * background.
 */
import { newBlockId, type AirBlock, type AirBlockSettings, type AirEdge, type AirGroup } from '@velto/shared/air/spec';
import { desktopApi } from '../../../lib/desktop-api.ts';
import type { CanvasChange, CanvasStore } from './canvas-store.ts';
import { duplicateBlock, duplicateBlocks, duplicateFrame, type Duplication } from './duplicates.ts';
import * as ops from './edit-operations.ts';
import type { GroupSize, Point } from './edit-operations.ts';

type HeaderField = 'cover' | 'icon' | 'name' | 'nameAuto' | 'coverY' | 'color';
/** Null removes a field. */
export type GroupHeaderPatch = { [Field in HeaderField]?: AirGroup[Field] | null };

type Ids = readonly string[];

/**
 * An id that is passed in is kept, and only a missing one is made up. The creation time is new
 * either way.
 */
const birth = (id = newBlockId()) => ({ id, createdAt: Date.now() });
/**
 * Drops the result of the store's edit. Methods that need to know whether the change was made call
 * the store directly.
 */
const editorOf = (store: CanvasStore) => (change: CanvasChange, gesture?: string | null) =>
  void store.edit(change, gesture);

function blockEdits(store: CanvasStore, getDefaults: () => AirBlockSettings) {
  const edit = editorOf(store);
  // Deleting only stamps the blocks with a time, which restoreBlock clears again. Purging is an
  // operation of its own.
  const deleteBlocks = (ids: Ids) => edit((canvas) => ops.updateBlocks(canvas, ids, { deletedAt: Date.now() }));
  return {
    addBlock(point: Point): AirBlock {
      const block = ops.newBlock(birth(), point, getDefaults());
      edit((canvas) => ops.addBlock(canvas, block));
      return block;
    },
    appendAfter(id: string): string | undefined {
      const next = birth();
      // The new id is given out only if the store reports that the edit was made, so a caller
      // never holds the id of a block that wasn't added.
      return store.edit((canvas) => ops.appendAfter(canvas, id, next)) ? next.id : undefined;
    },
    /** Edits with the same gesture that follow each other, such as typed letters, are one step of undo. */
    updateBlock: (id: string, patch: Partial<AirBlock>, gesture?: string | null) =>
      edit((canvas) => ops.updateBlocks(canvas, [id], patch), gesture),
    // False is stored as undefined, so a block without a star has no value there instead of a
    // false one.
    starBlocks: (ids: Ids, starred: boolean) =>
      edit((canvas) => ops.updateBlocks(canvas, ids, { starred: starred || undefined })),
    toggleBlock: (id: string) => edit((canvas) => ops.toggleBlock(canvas, id)),
    deleteBlock: (id: string) => deleteBlocks([id]),
    deleteBlocks,
    restoreBlock: (id: string) => edit((canvas) => ops.updateBlocks(canvas, [id], { deletedAt: undefined })),
    purgeBlock: (id: string) => edit((canvas) => ops.purgeBlock(canvas, id)),
    placeNodes: (places: ReadonlyMap<string, Point>, gesture?: string) =>
      edit((canvas) => ops.placeNodes(canvas, places), gesture),
    connect(from: string, to: string): boolean {
      edit((canvas) => ops.connect(canvas, { from, to }));
      return ops.canConnect(store.getState().canvas, { from, to });
    },
    disconnect: (edge: AirEdge) => edit((canvas) => ops.disconnect(canvas, edge)),
    // The fixed gesture lets letters typed one after another into the instructions count as one
    // step of undo.
    setCanvasInstructions: (text: string) => edit((canvas) => ops.setInstructions(canvas, text), 'instructions'),
  };
}

function duplicateEdits(store: CanvasStore) {
  const { workspaceId, canvasId } = store;
  /** Ahead of the copies themselves: another window reads the answer of a finished block once, when it comes. */
  const copyAnswers = async (copies: readonly [fromId: string, toId: string][]) => {
    const copy = (ids: (typeof copies)[number]) => desktopApi().copyAirBlockOutput(workspaceId, canvasId, ...ids);
    // One copy that fails must not keep the others from being read, hence allSettled. The read has
    // to wait for all of them, as it looks for the answers under the new ids.
    await Promise.allSettled(copies.map(copy));
    await store.answers.read(copies.map(([, toId]) => toId));
  };
  const duplicate = (make: (...input: Parameters<CanvasChange>) => Duplication): string[] => {
    // The map of old to new ids leaves the change through this variable. That relies on the store
    // running the change before edit returns; if it isn't run, the map stays empty and no ids are
    // returned.
    let copies: Duplication['copies'] = new Map();
    store.edit((canvas) => {
      const made = make(canvas);
      copies = made.copies;
      return made.canvas;
    });
    // Looked up after the edit, by the ids of the copies. If a became a2 with status done and b
    // became b2 without it, only the pair a, a2 has its answer copied.
    const answered = new Set(store.getState().canvas.blocks.flatMap(({ id, status }) => (status === 'done' ? id : [])));
    // A copy without its answer can still be run.
    copyAnswers([...copies].filter(([, toId]) => answered.has(toId))).catch(() => undefined);
    return [...copies.values()];
  };
  return {
    duplicateBlock: (id: string) => duplicate((canvas) => duplicateBlock(canvas, id, Date.now())),
    duplicateBlocks: (ids: Ids, point?: Point) =>
      duplicate((canvas) => duplicateBlocks(canvas, ids, Date.now(), point)),
    duplicateFrame: (frameId: string) => duplicate((canvas) => duplicateFrame(canvas, frameId, Date.now())),
  };
}

function groupEdits(store: CanvasStore) {
  const edit = editorOf(store);
  return {
    groupBlocks(ids: Ids, init: GroupSize & { id?: string } = {}): string | undefined {
      if (ids.length === 0) return undefined;
      // The order of the spreads matters: an id given as undefined in init would otherwise
      // overwrite the new one.
      const group = { ...init, ...birth(init.id) };
      edit((canvas) => ops.groupBlocks(canvas, ids, group));
      return group.id;
    },
    appendToGroup(groupId: string, prompt: string, settings?: AirBlockSettings, files?: Ids, queued?: boolean) {
      const next = birth();
      const isMade = store.edit((canvas) =>
        ops.appendToGroup(canvas, groupId, next, { prompt, settings, files, queued }),
      );
      return isMade ? next.id : undefined;
    },
    moveGroup: (id: string, { x, y }: Point) => edit((canvas) => ops.updateGroup(canvas, id, { x, y })),
    resizeGroup: (id: string, size: GroupSize, gesture?: string) =>
      edit((canvas) => ops.updateGroup(canvas, id, size), gesture),
    /** A name that the application gave is not the user's step, so undo passes over it. */
    patchGroupHeader(id: string, patch: GroupHeaderPatch): void {
      // Undefined leaves a field as it is, while null clears it. From { name: 'Plan', icon: null,
      // cover: undefined } the cover is dropped here, and the next line makes { name: 'Plan',
      // icon: undefined }.
      const named = Object.entries(patch).filter(([, value]) => value !== undefined);
      const fields = Object.fromEntries(named.map(([field, value]) => [field, value ?? undefined]));
      edit((canvas) => ops.updateGroup(canvas, id, fields), patch.nameAuto ? null : undefined);
    },
    dissolveGroup: (id: string) => edit((canvas) => ops.dissolveGroup(canvas, id)),
  };
}

function frameEdits(store: CanvasStore) {
  const edit = editorOf(store);
  return {
    frameBlocks: (ids: Ids) => edit((canvas) => ops.frameBlocks(canvas, ids, birth())),
    addToFrame: (id: string, ids: Ids) => edit((canvas) => ops.addToFrame(canvas, id, ids)),
    renameFrame: (id: string, name: string) => edit((canvas) => ops.updateFrame(canvas, id, { name })),
    // The frame's id is part of the gesture, so that changes to two frames in a row don't merge
    // into one step.
    retoneFrame: (id: string, tone: string) => edit((canvas) => ops.updateFrame(canvas, id, { tone }), `tone:${id}`),
    reinstructFrame: (id: string, text: string) =>
      edit((canvas) => ops.updateFrame(canvas, id, { instructions: text || undefined }), `instructions:${id}`),
    starFrame: (id: string, starred: boolean) =>
      edit((canvas) => ops.updateFrame(canvas, id, { starred: starred || undefined })),
    removeFrame: (id: string) => edit((canvas) => ops.removeFrame(canvas, id)),
  };
}

function folderEdits(store: CanvasStore) {
  const edit = editorOf(store);
  return {
    createFolder(name: string, point: Point = { x: 0, y: 0 }): string {
      const folder = birth();
      edit((canvas) => ops.createFolder(canvas, folder, name, point));
      return folder.id;
    },
    fileBlocks(ids: Ids, folderId?: string, point?: Point): string | undefined {
      // Without a folder id this makes a new one, which is returned so that the caller can find
      // the folder. An empty list of blocks gives undefined instead.
      const folder = birth(folderId);
      edit((canvas) => ops.fileBlocks(canvas, ids, folder, point));
      return ids.length > 0 ? folder.id : undefined;
    },
    unfileBlocks: (ids: Ids) => edit((canvas) => ops.unfileBlocks(canvas, ids)),
    moveFolderContents: (fromId: string, toId?: string) =>
      edit((canvas) => ops.moveFolderContents(canvas, fromId, toId)),
    renameFolder: (id: string, name: string) => edit((canvas) => ops.updateFolder(canvas, id, { name })),
    moveFolder: (id: string, { x, y }: Point) => edit((canvas) => ops.updateFolder(canvas, id, { x, y })),
    removeFolder: (id: string) => edit((canvas) => ops.removeFolder(canvas, id)),
  };
}

/** Each call shows at once and is one step of undo. */
export function createCanvasEdits(store: CanvasStore, getDefaults: () => AirBlockSettings) {
  // The groups are spread into one flat object, so a method name must occur in only one of them,
  // or the later group would silently replace the earlier one. No method uses this, so each can
  // also be passed around alone.
  return {
    ...blockEdits(store, getDefaults),
    ...duplicateEdits(store),
    ...groupEdits(store),
    ...frameEdits(store),
    ...folderEdits(store),
    // Returns what the callback returns, so ids made by the edits inside can be handed on.
    asOneStep: <T>(edits: () => T): T => store.asOneStep(edits),
    undo: () => store.undo(),
    redo: () => store.redo(),
  };
}
