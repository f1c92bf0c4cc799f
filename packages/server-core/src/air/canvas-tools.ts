import type { CanvasStep, CanvasView } from '@velto/session-tools-core/types';
import {
  applyCanvasEdits,
  buildProcess,
  canvasChanges,
  compact,
  isLive,
  newBlockId,
  withStoredMode,
} from '@velto/shared/air/spec';
import type { AirBlock, AirCanvas, CanvasEdit, ProcessStep } from '@velto/shared/air/spec';
import { readBlockOutput } from '@velto/shared/air/storage/index';
import { PERMISSION_MODE_ORDER } from '@velto/shared/permissions/mode-types';
import { loadAllSources } from '@velto/shared/sources/storage';
import type { Canvases } from './canvases.ts';
import type { Place } from './host.ts';

function readView(canvases: Canvases, place: Place): CanvasView {
  const { blocks, edges, frames = [] } = canvases.load(place);
  const viewOf = ({ id, prompt, status, enabled, model, sources, error }: AirBlock) => {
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

const inputFor = (canvases: Canvases, place: Place) => ({
  canvas: canvases.require(place),
  newId: newBlockId,
  now: Date.now(),
  knownSources: loadAllSources(place.workspace.rootPath).map(({ config }) => config.slug),
});

const rightsOf = (block?: AirBlock) => PERMISSION_MODE_ORDER.indexOf(block?.permissionMode ?? 'safe');

/** A running or scheduled frame runs what it finds, so a block could have another do what it may not do itself. */
function refuseWiderRights(before: AirCanvas, after: AirCanvas, originBlockId: string): void {
  const stored = new Map(before.blocks.map((block) => [block.id, block]));
  // An answer that is fed to a block becomes part of what it is told.
  const newlyFed = new Set(canvasChanges(before, after).edges?.added.map(({ to }) => to));
  for (const block of after.blocks) {
    const isChanged = stored.get(block.id) !== block || newlyFed.has(block.id);
    if (isChanged && rightsOf(block) > rightsOf(stored.get(originBlockId))) {
      throw new Error(
        `Air: block ${block.id} would run with more permissions than this one. Ask the user to change it.`,
      );
    }
  }
}

async function editCanvas(canvases: Canvases, place: Place, edits: CanvasEdit[], originBlockId?: string) {
  const input = inputFor(canvases, place);
  const { canvas, done } = applyCanvasEdits({ ...input, edits: edits.map(withStoredMode) });
  if (originBlockId) refuseWiderRights(input.canvas, canvas, originBlockId);
  canvases.announce(place, canvases.accept(place, input.canvas, canvas));
  await canvases.dropSchedulesLostSince(place, input.canvas);
  return done;
}

export function buildProcessOnCanvas(canvases: Canvases, place: Place, steps: ProcessStep[], originBlockId?: string) {
  const input = inputFor(canvases, place);
  const { canvas, created } = buildProcess({ ...input, steps, originBlockId });
  if (originBlockId) refuseWiderRights(input.canvas, canvas, originBlockId);
  canvases.announce(place, canvases.write(place, canvas));
  return created.map(({ id, prompt }) => ({ id, prompt }));
}

/** The tool lets a step that no other follows go without a name. */
const toProcessStep = (step: CanvasStep) => ({ ...step, id: step.id ?? newBlockId() }) as ProcessStep;

/** What stands behind a session's canvas tools. */
export const canvasToolCallbacks = (canvases: Canvases, place: Place, originBlockId?: string) => ({
  readAirCanvasFn: async () => readView(canvases, place),
  editAirCanvasFn: ({ edits }: { edits: CanvasEdit[] }) => editCanvas(canvases, place, edits, originBlockId),
  buildAirProcessFn: async ({ steps }: { steps: CanvasStep[] }) =>
    buildProcessOnCanvas(canvases, place, steps.map(toProcessStep), originBlockId),
});
