import { cacheCohorts, findBlock, groupRunLayers, isLive, newBlockId } from '@velto/shared/air/spec';
import type { AirGroupRunResult } from '@velto/shared/air/spec';
import { engineError } from '@velto/shared/i18n/say';
import type { AirGround, Canvases } from '../canvases.ts';
import type { Place } from '../host.ts';
import type { RunBatch } from './block-run.ts';
import type { BlockRuns } from './block-runs.ts';

type Air = AirGround & { canvases: Canvases; runs: BlockRuns };

/**
 * Runs the blocks in the order of their connections, as many at once as can be. What is done is left out, unless all
 * is. A failure ends the job after its layer; after a stop nothing more is started.
 */
export async function runGroup(
  { canvases, runs }: Air,
  place: Place,
  blockIds: readonly string[],
  { afresh = false, triggeredBy }: Pick<RunBatch, 'triggeredBy'> & { afresh?: boolean } = {},
): Promise<AirGroupRunResult> {
  const canvas = canvases.require(place);
  // A chat that nobody has written in yet holds an empty block, which still joins those on either side of it.
  const isWritten = (id: string) => {
    const { prompt = '', files = [] } = findBlock(canvas, id) ?? {};
    return prompt.trim() !== '' || files.length > 0;
  };
  const layersOf = (skipDone: boolean) =>
    groupRunLayers(canvas, blockIds, { skipDone }).map((layer) => layer.filter(isWritten));
  const open = layersOf(!afresh);
  const layers = open.flat().length > 0 ? open : layersOf(false);
  const chat = canvas.groups?.find((group) => blockIds.every((id) => group.blockIds.includes(id)));
  const batch: RunBatch = { id: newBlockId(), groupId: chat?.id, triggeredBy };
  const result: AirGroupRunResult = { ran: 0, failed: [] };

  const runOne = async (blockId: string) => {
    if (result.isStopped) return;
    try {
      // The block can have been binned or muted since the job began.
      const block = findBlock(canvases.load(place), blockId);
      if (block && !(isLive(block) && block.enabled)) return;
      const { status } = await runs.runInBatch(place, blockId, batch);
      if (status === 'error') result.failed.push(blockId);
      else if (status !== 'done') result.isStopped = true;
    } catch {
      result.failed.push(blockId);
    }
    result.ran++;
  };
  const runCohort = async ([first, ...others]: string[]) => {
    if (first) await runOne(first);
    await Promise.all(others.map(runOne));
  };
  for (const layer of layers) {
    await Promise.all(cacheCohorts(canvas.blocks, layer).map(runCohort));
    if (result.failed.length > 0) break;
  }
  return result;
}

/** For automations: their group is a frame, and all of it runs each time. */
export async function runAirGroupById(air: Air, place: Place, frameId: string, triggeredBy?: RunBatch['triggeredBy']) {
  const canvas = air.canvases.require(place);
  if (canvas.deletedAt !== undefined) throw engineError('engine.air.inBin');
  const frame = canvas.frames?.find(({ id }) => id === frameId);
  if (!frame) throw new Error(`Air: "${frameId}" is not a group on this canvas.`);
  return runGroup(air, place, frame.blockIds, { afresh: true, triggeredBy });
}
