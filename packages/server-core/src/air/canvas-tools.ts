/*
 * Gives an agent's session the means to read a canvas, edit it and lay out a process on it. Both
 * kinds of change take the same path: read the stored canvas, compute a new one, check the rights,
 * save, and announce it to the windows. Between reading and saving there is no await, so no other
 * edit can slip in and be overwritten. `canvasToolCallbacks` binds all this to one canvas and, if
 * given, to the block whose agent is acting.
 */
import type { CanvasServices, CanvasStep, CanvasView } from '@velto/session-tools-core/engine-services';
import type { CallbacksOf } from '@velto/shared/agent/session-callback-registry';
import { applyCanvasEdits, buildProcess, findBlock, isLive, newBlockId, withStoredMode } from '@velto/shared/air/spec';
import { compact } from '@velto/shared/utils/compact';
import type { AirBlock, CanvasEdit, ProcessStep } from '@velto/shared/air/spec';
import { readBlockOutput } from '@velto/shared/air/storage/index';
import { getLlmConnections } from '@velto/shared/config/llm/llm-connection-store';
import {
  connectionModelId,
  getDefaultModelsForConnection,
  type LlmConnection,
} from '@velto/shared/config/llm/llm-connections';
import { loadAllSources } from '@velto/shared/sources/storage';
import type { Canvases } from './canvases.ts';
import { refuseWiderRights } from './edit-rights.ts';
import type { Place } from './host.ts';
import { connectionFor } from './block-session.ts';

function readView(canvases: Canvases, place: Place): CanvasView {
  const { blocks, edges, frames = [] } = canvases.load(place);
  const viewOf = ({ id, prompt, status, enabled, model, sources, error }: AirBlock) => {
    // The answer is stored apart from the canvas, so it is read for each block. An empty text
    // becomes undefined, like a missing one.
    const answer = readBlockOutput(place.workspace.rootPath, place.canvasId, id)?.text || undefined;
    return compact({
      id,
      prompt,
      status,
      enabled,
      model,
      sources: sources?.length ? sources : undefined,
      error,
      answer,
    });
  };
  const groups = frames.map(({ id, name, blockIds }) => compact({ id, name, blockIds }));
  return { blocks: blocks.filter(isLive).map(viewOf), edges, groups };
}

/**
 * Throws when the canvas does not exist, so an edit cannot bring a deleted one back. `newId` is
 * passed as a function because one call may create several blocks.
 */
const inputFor = (canvases: Canvases, place: Place) => ({
  canvas: canvases.require(place),
  newId: newBlockId,
  now: Date.now(),
  knownSources: loadAllSources(place.workspace.rootPath).map(({ config }) => config.slug),
});

function offers({ models, providerType, piAuthProvider }: LlmConnection, model: string): boolean {
  // The defaults stand in when a connection has no model list at all; a list that is empty offers
  // nothing.
  const offered = models ?? getDefaultModelsForConnection(providerType, piAuthProvider);
  return offered.some((other) => connectionModelId(other) === model);
}

/** An agent names the model alone. On a connection that lacks it, the usual one would answer in its place. */
function withConnection<T extends { model?: string }>(place: Place, step: T, block?: AirBlock): T {
  const { model } = step;
  const usual = connectionFor(place, block ?? {});
  // Nothing is changed when the step names no model, or when the usual connection has it.
  if (!model || !usual || offers(usual, model)) return step;
  // The first connection in stored order that has the model wins. If the usual one offers just 'a'
  // and a step asks for 'b', the step gets the slug of the first that lists 'b'. If none does, the
  // step stays as it was.
  const llmConnection = getLlmConnections().find((connection) => offers(connection, model))?.slug;
  return llmConnection ? { ...step, llmConnection } : step;
}

async function editCanvas(canvases: Canvases, place: Place, edits: CanvasEdit[], originBlockId?: string) {
  const input = inputFor(canvases, place);
  // An edit to an existing block is judged by that block's own connection rather than the
  // workspace default.
  const complete = (edit: CanvasEdit) =>
    withConnection(place, withStoredMode(edit), findBlock(input.canvas, edit.block ?? ''));
  const { canvas, done } = applyCanvasEdits({ ...input, edits: edits.map(complete) });
  // Must come before `accept`, which saves. It gets the edits as the agent wrote them, because it
  // checks whether the agent itself named a permission_mode.
  refuseWiderRights(place.workspace.rootPath, input.canvas, canvas, { originBlockId, edits });
  // The agent hears of success once the change is on the disk; a failed write rejects the call
  // instead.
  await canvases.announce(place, canvases.accept(place, input.canvas, canvas, originBlockId));
  return done;
}

export async function buildProcessOnCanvas(
  canvases: Canvases,
  place: Place,
  steps: ProcessStep[],
  originBlockId?: string,
) {
  const input = inputFor(canvases, place);
  const { canvas, created } = buildProcess({ ...input, steps, originBlockId });
  // No edits are passed, so no block counts as named: a process that changes what a live, existing
  // block with freer rights is told is refused.
  refuseWiderRights(place.workspace.rootPath, input.canvas, canvas, { originBlockId });
  // Saves with `write`, so unlike `editCanvas` this raises no `canvasEdited` signal.
  await canvases.announce(place, canvases.write(place, canvas));
  return created.map(({ id, prompt }) => ({ id, prompt }));
}

/** The tool lets a step that no other follows go without a name. */
const toProcessStep = (step: CanvasStep) => ({ ...step, id: step.id ?? newBlockId() }) as ProcessStep;

/** What stands behind a session's canvas tools. */
export const canvasToolCallbacks = (canvases: Canvases, place: Place, originBlockId?: string) =>
  ({
    readAirCanvasFn: async () => readView(canvases, place),
    // Without `originBlockId`, as for the assistant, the rights are measured against
    // ASSISTANT_MODE, otherwise against the mode of that block.
    editAirCanvasFn: ({ edits }: { edits: CanvasEdit[] }) => editCanvas(canvases, place, edits, originBlockId),
    buildAirProcessFn: async ({ steps }: { steps: CanvasStep[] }) =>
      buildProcessOnCanvas(
        canvases,
        place,
        steps.map((step) => withConnection(place, toProcessStep(step))),
        originBlockId,
      ),
  }) satisfies Required<CallbacksOf<CanvasServices>>;
