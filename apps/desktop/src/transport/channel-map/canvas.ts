/*
 * Tabulates the operations on air canvases, on their blocks, assistant and assets, and on
 * colleagues. Identifiers run from the widest to the narrowest, workspace, canvas, block, and the
 * three aliases below hold those common beginnings. Work that outlasts its request is reported by
 * a listener: `runAirBlock` returns early and `onAirBlockUpdated` carries the rest, whereas
 * `runAirGroup` holds its answer until the end. The assistant is used in two steps, since the
 * session id that `askAirAssistant` answers is the argument of `readAirAssistant` and
 * `readAirAssistantMade`.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * For operations that need nothing but the workspace; here these are the lists of canvases, of
 * binned canvases and of colleagues.
 */
type OfWorkspace<R> = (workspaceId: string) => R;
/**
 * Both ids are plain strings, so the compiler does not notice when they are passed in the wrong
 * order.
 */
type OfCanvas<R> = (workspaceId: string, canvasId: string) => R;
/**
 * A block is named together with its canvas, not by its own id alone. Operations with a further
 * argument, such as `runAirCode`, write the three ids out again, and `crystalliseAirBlock` carries
 * the block id inside its request object instead.
 */
type OfBlock<R> = (workspaceId: string, canvasId: string, blockId: string) => R;

/**
 * In both moves the source canvas comes before the target: `moveAirBlocksToCanvas(w, 'a', 'b',
 * ['x'])` takes block x from a to b. Binning and restoring are one operation with a boolean, while
 * `destroyAirCanvas` is a separate one. `setAirCanvasIcon` needs its icon argument even when there
 * is none, as `null`. `getAirLiveOutput` may answer `null` or `undefined` as well as a string, and
 * an empty string is falsy too, so a plain truth test cannot tell these apart. `runAirCode` has
 * room for an `error` in its answer, so a caller has to look there besides catching a rejected
 * call.
 */
export const canvas = {
  listAirCanvases: invoke<OfWorkspace<unknown[]>>(C.air.LIST_CANVASES),
  listBinnedAirCanvases: invoke<OfWorkspace<unknown[]>>(C.air.LIST_BINNED_CANVASES),
  getAirCanvas: invoke<OfCanvas<unknown>>(C.air.GET_CANVAS),
  createAirCanvas: invoke<(workspaceId: string, name: string) => unknown>(C.air.CREATE_CANVAS),
  saveAirCanvas: invoke<(workspaceId: string, canvasId: string, canvas: object) => unknown>(C.air.SAVE_CANVAS),
  renameAirCanvas: invoke<(workspaceId: string, canvasId: string, name: string) => unknown>(C.air.RENAME_CANVAS),
  setAirCanvasIcon: invoke<(workspaceId: string, canvasId: string, icon: string | null) => unknown>(
    C.air.SET_CANVAS_ICON,
  ),
  setAirCanvasBinned: invoke<(workspaceId: string, canvasId: string, binned: boolean) => unknown>(
    C.air.SET_CANVAS_BINNED,
  ),
  destroyAirCanvas: invoke<OfCanvas<void>>(C.air.DESTROY_CANVAS),
  /** Answers how many blocks moved. */
  moveAirCanvasContents: invoke<(workspaceId: string, fromId: string, toId: string) => number>(
    C.air.MOVE_CANVAS_CONTENTS,
  ),
  moveAirBlocksToCanvas: invoke<(workspaceId: string, fromId: string, toId: string, blockIds: string[]) => number>(
    C.air.MOVE_BLOCKS_TO_CANVAS,
  ),

  /** Answers at once; the run goes on and is told by `onAirBlockUpdated`. */
  runAirBlock: invoke<OfBlock<unknown>>(C.air.RUN_BLOCK),
  warmAirBlock: invoke<OfBlock<void>>(C.air.WARM_BLOCK),
  cancelAirBlock: invoke<OfBlock<unknown>>(C.air.CANCEL_BLOCK),
  /** Answers after the whole run, however long it takes. */
  runAirGroup: invoke<(workspaceId: string, canvasId: string, blockIds: string[]) => { ran: unknown; failed: unknown }>(
    C.air.RUN_GROUP,
  ),
  fanOutAirBlock: invoke<OfBlock<{ ids: string[] }>>(C.air.FAN_OUT_BLOCK),
  critiqueAirBlock: invoke<OfBlock<{ id: string }>>(C.air.CRITIQUE_BLOCK),
  runAirCode: invoke<
    (
      workspaceId: string,
      canvasId: string,
      blockId: string,
      language: string,
      source: string,
    ) => { output?: string; error?: string; ms: number }
  >(C.air.RUN_CODE),
  restoreAirBlockVersion: invoke<(workspaceId: string, canvasId: string, blockId: string, version: object) => unknown>(
    C.air.RESTORE_BLOCK_VERSION,
  ),
  copyAirBlockOutput: invoke<
    (workspaceId: string, canvasId: string, fromBlockId: string, toBlockId: string) => boolean
  >(C.air.COPY_BLOCK_OUTPUT),
  readAirBlockOutput: invoke<OfBlock<unknown>>(C.air.READ_BLOCK_OUTPUT),
  readAirBlockHistory: invoke<OfBlock<unknown>>(C.air.READ_BLOCK_HISTORY),
  readAirRunLog: invoke<OfCanvas<unknown>>(C.air.READ_RUN_LOG),
  getAirLiveOutput: invoke<OfBlock<string | null | undefined>>(C.air.GET_LIVE_OUTPUT),
  getActiveAirNodes: invoke<() => unknown[]>(C.air.GET_ACTIVE_NODES),
  crystalliseAirBlock: invoke<
    (
      workspaceId: string,
      canvasId: string,
      request: { blockId: string; name: string; role: string; icon?: string },
    ) => unknown
  >(C.air.CRYSTALLISE),

  /** Answers the assistant's session id. */
  askAirAssistant: invoke<(workspaceId: string, canvasId: string, prompt: string) => string>(C.air.ASK_ASSISTANT),
  readAirAssistant: invoke<(sessionId: string) => string>(C.air.READ_ASSISTANT),
  readAirAssistantMade: invoke<(sessionId: string) => unknown[]>(C.air.READ_ASSISTANT_MADE),
  readAirAssistantTurns: invoke<OfCanvas<unknown>>(C.air.READ_ASSISTANT_TURNS),

  listAirCanvasAssets: invoke<OfCanvas<unknown[]>>(C.air.LIST_CANVAS_ASSETS),
  /** This and the two below answer the list after the change. */
  uploadAirCanvasAsset: invoke<
    (
      workspaceId: string,
      canvasId: string,
      asset: { filename: string; relativePath?: string; base64?: string; text?: string; sourcePath?: string },
    ) => unknown[]
  >(C.air.UPLOAD_CANVAS_ASSET),
  deleteAirCanvasAsset: invoke<(workspaceId: string, canvasId: string, relativePath: string) => unknown[]>(
    C.air.DELETE_CANVAS_ASSET,
  ),
  deleteAirCanvasAssetFolder: invoke<(workspaceId: string, canvasId: string, topFolder: string) => unknown[]>(
    C.air.DELETE_CANVAS_ASSET_FOLDER,
  ),
  onAirBlockUpdated: listener(C.air.BLOCK_UPDATED),
  onAirCanvasUpdated: listener(C.air.CANVAS_UPDATED),
  onAirCanvasAssetsUpdated: listener(C.air.CANVAS_ASSETS_UPDATED),
  onAirActiveNodesChanged: listener(C.air.ACTIVE_NODES_CHANGED),

  listColleagues: invoke<OfWorkspace<unknown[]>>(C.colleagues.LIST),
  getColleague: invoke<(workspaceId: string, id: string) => unknown>(C.colleagues.GET),
  createColleague: invoke<(workspaceId: string, request: object) => unknown>(C.colleagues.CREATE),
  updateColleague: invoke<(workspaceId: string, id: string, patch: object) => unknown>(C.colleagues.UPDATE),
  deleteColleague: invoke<(workspaceId: string, id: string) => void>(C.colleagues.DELETE),
  setColleagueAvatar: invoke<(workspaceId: string, id: string, path: string) => unknown>(C.colleagues.SET_AVATAR),
  startColleagueChat: invoke<(workspaceId: string, id: string) => { sessionId: string }>(C.colleagues.START_CHAT),
  onColleaguesChanged: listener(C.colleagues.CHANGED),
} satisfies ChannelMap;
