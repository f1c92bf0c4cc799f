/*
 * Answers the requests about canvases, their files, the stored answers of their blocks, and runs.
 * Four functions register the handlers on one server behind the start gate and share the `air`
 * part of the session manager. Workspace and canvas ids are mostly joined into a Place, which
 * `air` works with, while plain file work goes straight to storage with the root folder. What
 * changes is then pushed to the windows of the workspace, either from here or through
 * air.canvases.
 */
import type { AirBlockOutput, AirCanvas } from '@velto/shared/air/spec';
import { findBlock, newBlockId } from '@velto/shared/air/spec';
import * as storage from '@velto/shared/air/storage/index';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { createPauses } from '@velto/shared/utils/pauses';
import { engineError } from '@velto/shared/i18n/say';
import { moveFrameSchedules, setFrameSchedules } from '../../air/frame-schedules.ts';
import type { Place } from '../../air/host.ts';
import { runCode } from '../../air/run-code.ts';
import { critiqueBlock, fanOutBlock } from '../../air/runs/follow-ups.ts';
import { runGroup } from '../../air/runs/group-runs.ts';
import { getWorkspaceAllowedDirs, getWorkspaceOrThrow, validateFilePath } from '../../domain/index.ts';
import { rootOf } from '../../domain/workspaces.ts';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';
import { behindStartGate } from '../sessions/start-gate.ts';
import { createAssetLists } from './asset-lists.ts';

const C = RPC_CHANNELS.air;

/**
 * The channels after the first argument have no handler here. CRYSTALLISE is served with the
 * colleagues, and CANVAS_UPDATED and CANVAS_ASSETS_UPDATED are pushed below.
 */
export const HANDLED_CHANNELS = channelsOf(
  C,
  C.CRYSTALLISE,
  C.ACTIVE_NODES_CHANGED,
  C.BLOCK_UPDATED,
  C.CANVAS_UPDATED,
  C.CANVAS_ASSETS_UPDATED,
);

type Server = Pick<RpcServer, 'handle' | 'push'>;

/**
 * Looks up the workspace alone. The canvas id is taken as it comes, so a Place may name a canvas
 * that doesn't exist.
 */
const at = (workspaceId: string, canvasId: string): Place => ({
  workspace: getWorkspaceOrThrow(workspaceId),
  canvasId,
});

/** What another request has changed is told once it is on the disk; what can't be written is taken back. */
async function reading<T>({ workspace, canvasId }: Place, read: (root: string) => T | Promise<T>): Promise<T> {
  // The reading comes before the wait, so its result may hold a change that is not on the disk
  // yet. If the writing fails, that result is dropped and `read` runs a second time, so it must be
  // harmless to repeat.
  const result = await read(workspace.rootPath);
  try {
    await storage.canvasWritten(workspace.rootPath, canvasId);
    return result;
  } catch {
    return read(workspace.rootPath);
  }
}

export function registerAirHandlers(rpcServer: RpcServer, deps: HandlerDeps): void {
  const server = behindStartGate(rpcServer, deps);
  for (const register of [registerCanvases, registerFiles, registerAnswers, registerRuns]) register(server, deps);
}

function registerCanvases(server: Server, { sessionManager }: HandlerDeps): void {
  const { air } = sessionManager;
  // For changes that storage makes directly, without air.canvases. The change runs first, and one
  // that throws is never announced. Announcing needs a canvas that can be loaded, so for a damaged
  // one only `written` is called.
  const changeOutside = (place: Place, change: (root: string) => void) => {
    const { rootPath } = place.workspace;
    change(rootPath);
    // No window can show a damaged one.
    if (storage.isCanvasDamaged(rootPath, place.canvasId)) return air.canvases.written(place);
    return air.canvases.announce(place, air.canvases.require(place));
  };
  server.handle(C.LIST_CANVASES, (_, workspaceId) => {
    // Comes before the listing, so that a canvas brought over from the old form is already in this
    // answer.
    storage.migrateLegacyCanvas(rootOf(workspaceId), newBlockId());
    return storage.listCanvases(rootOf(workspaceId));
  });
  server.handle(C.LIST_BINNED_CANVASES, (_, workspaceId) =>
    storage.listCanvases(rootOf(workspaceId), { binned: true }),
  );
  server.handle(C.GET_CANVAS, (_, workspaceId, id) => {
    const place = at(workspaceId, id);
    return reading(place, () => air.canvases.open(place));
  });
  server.handle(C.CREATE_CANVAS, async (_, workspaceId, name) => {
    const canvas = storage.createCanvas(rootOf(workspaceId), name ?? '');
    // The announcement is awaited, so the caller gets its canvas only after that has gone through,
    // and gets an error if it fails.
    await air.canvases.announce(at(workspaceId, canvas.id), canvas);
    return canvas;
  });
  server.handle(C.SAVE_CANVAS, (_, workspaceId, id, canvas) => air.canvases.save(at(workspaceId, id), canvas));
  // The client may send a workspace's name, so the push takes the id from the place that was
  // found. The window that asked is excluded, because it gets the canvas as its answer.
  server.handle(C.CHANGE_CANVAS, async ({ clientId }, nameOrId, canvasId, changes) => {
    const place = at(nameOrId, canvasId);
    const canvas = air.canvases.change(place, changes);
    const workspaceId = place.workspace.id;
    const others = { to: 'workspace', workspaceId, exclude: clientId } as const;
    await air.canvases.tell(place, () => server.push(C.CANVAS_UPDATED, others, workspaceId, { canvasId, canvas }));
    // As it is now: the word of a run that ended meanwhile was sent before this, and would be taken back.
    return air.canvases.require(place);
  });
  server.handle(C.RENAME_CANVAS, (_, workspaceId, id, name) =>
    changeOutside(at(workspaceId, id), (root) => storage.renameCanvas(root, id, name)),
  );
  server.handle(C.SET_CANVAS_ICON, (_, workspaceId, id, icon) =>
    changeOutside(at(workspaceId, id), (root) => storage.setCanvasIcon(root, id, icon)),
  );
  server.handle(C.SET_CANVAS_BINNED, async (_, workspaceId, id, binned) => {
    // Runs are cancelled before the canvas goes into the bin, so that none works on for a binned
    // canvas. Taking it out again needs no such step.
    if (binned) await air.runs.cancelAll(at(workspaceId, id));
    return changeOutside(at(workspaceId, id), (root) => storage.setCanvasBinned(root, id, binned));
  });
  server.handle(C.SET_FRAME_SCHEDULES, async (_, workspaceId, canvasId, frameId, schedules) => {
    const root = rootOf(workspaceId);
    // The earlier schedules are the answer, and a client can send them back to undo the change. If
    // the setting fails, the notice about the file is not reached.
    const before = await setFrameSchedules(root, { canvasId, frameId }, schedules);
    sessionManager.notifyConfigFileChange(root, 'automations.json');
    return before;
  });
  server.handle(C.DESTROY_CANVAS, (_, workspaceId, id) => air.canvases.destroy(at(workspaceId, id)));
}

function registerFiles(server: Server, { sessionManager }: HandlerDeps): void {
  const { air } = sessionManager;
  // Made once for all requests, because it remembers the lists between them. One made for each
  // request would tell the windows once for every file of a drop.
  const announceAssets = createAssetLists(({ workspace: { id }, canvasId }, assets) =>
    server.push(C.CANVAS_ASSETS_UPDATED, { to: 'workspace', workspaceId: id }, id, { canvasId, assets }),
  );
  // Moves the given blocks, or the whole contents if `blockIds` is undefined, and returns the
  // count from storage.
  const move = async (from: Place, toId: string, blockIds?: string[]) => {
    const root = from.workspace.rootPath;
    let before!: AirCanvas;
    // Handed to storage as a callback instead of being called here. It also fills `before`, which
    // the last step of the move relies on. One running block stops the whole move: with 'a' idle
    // and 'b' running, neither is moved.
    const requireIdle = () => {
      before = air.canvases.load(from);
      const ids = blockIds ?? before.blocks.map(({ id }) => id);
      if (ids.some((id) => air.runs.has(from, id))) throw engineError('engine.air.blockRuns');
    };
    const count = blockIds
      ? await storage.moveBlocksToCanvas(root, from.canvasId, toId, blockIds, requireIdle)
      : await storage.moveCanvasContents(root, from.canvasId, toId, requireIdle);
    const to = { ...from, canvasId: toId };
    await Promise.all([from, to].map((place) => air.canvases.announce(place)));
    announceAssets(to);
    // Read after the move, so that the frames which came along are among them.
    const frameIds = air.canvases.load(to).frames?.map(({ id }) => id) ?? [];
    if (frameIds.length > 0) {
      // The blocks have moved. An automations file that is damaged runs nothing, and says so on its own page.
      await moveFrameSchedules(root, from.canvasId, toId, frameIds).catch((error: unknown) =>
        sessionLogger().warn('[Air] Schedules did not follow their frames:', error),
      );
      sessionManager.notifyConfigFileChange(root, 'automations.json');
    }
    // Stands after the moving of the schedules, so that those which followed their frames are
    // settled before the ones lost since `before` are dropped from the source canvas.
    await air.canvases.dropSchedulesLostSince(from, before);
    return count;
  };
  server.handle(C.MOVE_CANVAS_CONTENTS, (_, workspaceId, fromId, toId) => move(at(workspaceId, fromId), toId));
  // A missing list becomes an empty one. Left undefined, it would make `move` take the whole
  // contents of the canvas.
  server.handle(C.MOVE_BLOCKS_TO_CANVAS, (_, workspaceId, fromId, toId, blockIds) =>
    move(at(workspaceId, fromId), toId, blockIds ?? []),
  );
  server.handle(C.LIST_CANVAS_ASSETS, (_, workspaceId, id) => storage.listCanvasAssets(rootOf(workspaceId), id));
  server.handle(C.UPLOAD_CANVAS_ASSET, async (_, workspaceId, id, asset) => {
    // What lies among the assets can be read, so a client must not get a private key copied there.
    const sourcePath =
      asset.sourcePath && (await validateFilePath(asset.sourcePath, getWorkspaceAllowedDirs(workspaceId)));
    // The checked path overrides the client's own because it stands after the spread. Without a
    // source path the check is skipped and the rest of the asset is used as sent.
    const added = await storage.uploadCanvasAsset(rootOf(workspaceId), id, { ...asset, sourcePath });
    return announceAssets(at(workspaceId, id), added);
  });
  // No added file is passed on, so the folder is read again. The remembered list would still hold
  // the deleted file.
  server.handle(C.DELETE_CANVAS_ASSET, (_, workspaceId, id, path) => {
    storage.deleteCanvasAsset(rootOf(workspaceId), id, path);
    return announceAssets(at(workspaceId, id));
  });
  server.handle(C.DELETE_CANVAS_ASSET_FOLDER, (_, workspaceId, id, path) => {
    storage.deleteCanvasAssetFolder(rootOf(workspaceId), id, path);
    return announceAssets(at(workspaceId, id));
  });
}

function registerAnswers(server: Server, { sessionManager }: HandlerDeps): void {
  const { air } = sessionManager;
  server.handle(C.READ_BLOCK_OUTPUT, (_, workspaceId, id, blockId) =>
    reading(at(workspaceId, id), (root) => storage.readBlockOutput(root, id, blockId) ?? null),
  );
  server.handle(C.READ_BLOCK_OUTPUTS, (_, workspaceId, id) =>
    reading(at(workspaceId, id), (root) => readBlockOutputs(root, id)),
  );
  server.handle(C.READ_BLOCK_HISTORY, (_, workspaceId, id, blockId) =>
    reading(at(workspaceId, id), (root) => storage.readBlockHistory(root, id, blockId)),
  );
  server.handle(C.READ_RUN_LOG, (_, workspaceId, id) => storage.readRunLog(rootOf(workspaceId), id));
  server.handle(C.RESTORE_BLOCK_VERSION, (_, workspaceId, id, blockId, version) => {
    // A block that is no longer on the canvas can be restored too, by its bare id.
    const block = findBlock(air.canvases.load(at(workspaceId, id)), blockId) ?? { id: blockId };
    return storage.restoreBlockVersion(rootOf(workspaceId), id, block, version);
  });
  // Stores the same answer under another block: that of 'a' copied to 'b' differs only in its
  // blockId. False means that there was nothing to copy.
  server.handle(C.COPY_BLOCK_OUTPUT, (_, workspaceId, id, fromBlockId, blockId) => {
    const output = storage.readBlockOutput(rootOf(workspaceId), id, fromBlockId);
    if (output) storage.writeBlockOutput(rootOf(workspaceId), id, { ...output, blockId });
    return output !== undefined;
  });
  // Looks at the last message of either side and passes over other roles. After user, assistant it
  // gives the assistant's text. After assistant, user it gives null, so that an old answer isn't
  // taken for the one to the new question.
  server.handle(C.GET_LIVE_OUTPUT, async (_, workspaceId, id, blockId) => {
    const sessionId = findBlock(air.canvases.load(at(workspaceId, id)), blockId)?.sessionId;
    const session = sessionId ? await sessionManager.getSession(sessionId) : null;
    const last = session?.messages.findLast(({ role }) => role === 'assistant' || role === 'user');
    return last?.role === 'assistant' ? last.content : null;
  });
}

/**
 * Reads one answer after the other with a pause after each, so a long list doesn't hold up the
 * process in one go. An answer may vanish between the listing and its turn; it then reads as
 * undefined and is filtered out.
 */
async function readBlockOutputs(root: string, canvasId: string): Promise<AirBlockOutput[]> {
  const pause = createPauses();
  const outputs = [];
  for (const blockId of storage.listAnsweredBlockIds(root, canvasId)) {
    outputs.push(storage.readBlockOutput(root, canvasId, blockId));
    await pause();
  }
  return outputs.filter((output) => output !== undefined);
}

function registerRuns(server: Server, { sessionManager: { air } }: HandlerDeps): void {
  // With a plan id the request accepts that plan; without one it starts the block.
  server.handle(C.RUN_BLOCK, (_, workspaceId, id, blockId, planId) =>
    planId ? air.runs.acceptPlan(at(workspaceId, id), blockId, planId) : air.runs.start(at(workspaceId, id), blockId),
  );
  server.handle(C.CANCEL_BLOCK, (_, workspaceId, id, blockId) => air.runs.cancel(at(workspaceId, id), blockId));
  server.handle(C.WARM_BLOCK, (_, workspaceId, id, blockId) => air.chats.warm(at(workspaceId, id), blockId));
  server.handle(C.RUN_GROUP, (_, workspaceId, id, blockIds) => {
    const place = at(workspaceId, id);
    // The group run is passed as a function, so it begins only when `during` calls it.
    return air.openFrames.during(place, { blockIds }, () => runGroup(air, place, blockIds));
  });
  server.handle(C.FAN_OUT_BLOCK, (_, workspaceId, id, blockId) => fanOutBlock(air, at(workspaceId, id), blockId));
  server.handle(C.CRITIQUE_BLOCK, (_, workspaceId, id, blockId) => critiqueBlock(air, at(workspaceId, id), blockId));
  server.handle(C.RUN_CODE, (_, workspaceId, id, blockId, language, source) =>
    runCode(at(workspaceId, id), blockId, language, source),
  );
  server.handle(C.GET_ACTIVE_NODES, () => air.activeNodes.list());
  server.handle(C.ASK_ASSISTANT, (_, workspaceId, id, prompt) => air.assistant.ask(at(workspaceId, id), prompt));
  server.handle(C.READ_ASSISTANT_TURNS, (_, workspaceId, id) => air.assistant.readTurns(at(workspaceId, id)));
  // This and the next request go by the session id alone, so no workspace or canvas is looked up.
  server.handle(C.READ_ASSISTANT, (_, sessionId) => air.assistant.readReplies(sessionId));
  server.handle(C.READ_ASSISTANT_MADE, (_, sessionId) => air.assistant.readMade(sessionId));
}
