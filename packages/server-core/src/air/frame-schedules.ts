import type { AirCanvas } from '@velto/shared/air/spec';
import { changeAutomationsFile, readAutomationsFile } from '@velto/shared/automations/config-file';
import { isRecord } from '@velto/shared/utils/is-record';

const recordsOf = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);

const runsFrame = (action: unknown, canvasId: string, frameIds: readonly unknown[]) =>
  isRecord(action) && action.type === 'air' && action.canvas === canvasId && frameIds.includes(action.group);

const actionsOf = (automations: unknown) =>
  Object.values(isRecord(automations) ? automations : {})
    .flatMap(recordsOf)
    .flatMap(({ actions }) => recordsOf(actions));

/** The blocks that an automation runs. */
export function scheduledBlockIds(root: string, { id: canvasId, frames = [] }: AirCanvas): string[] {
  const actions = frames.length > 0 ? actionsOf(readAutomationsFile(root)?.automations) : [];
  const scheduled = frames.filter(({ id }) => actions.some((action) => runsFrame(action, canvasId, [id])));
  return scheduled.flatMap(({ blockIds }) => blockIds);
}

/** An automation names a frame together with its canvas, so it would lose a frame that has moved. */
export async function moveFrameSchedules(root: string, fromId: string, toId: string, frameIds: readonly unknown[]) {
  await changeAutomationsFile(root, ({ automations }) => {
    const moved = actionsOf(automations).filter((action) => runsFrame(action, fromId, frameIds));
    for (const action of moved) action.canvas = toId;
    return moved.length > 0;
  });
}

/** A frame whose blocks are all in the bin counts: its schedule runs nothing until one of them is restored. */
function frameIdsOf({ blocks, frames = [] }: AirCanvas): string[] {
  const known = new Set(blocks.map(({ id }) => id));
  return frames.filter(({ blockIds }) => blockIds.some((id) => known.has(id))).map(({ id }) => id);
}

/** A schedule goes with its frame, but what else its automation does stays. Answers whether there was one. */
export async function dropLostSchedules(root: string, before: AirCanvas, after: AirCanvas): Promise<boolean> {
  const kept = frameIdsOf(after);
  const lost = frameIdsOf(before).filter((id) => !kept.includes(id));
  if (lost.length === 0) return false;
  return dropActions(root, (action) => runsFrame(action, before.id, lost));
}

/** For a canvas that is gone with all its frames. */
export const dropSchedulesOf = (root: string, canvasId: string): Promise<boolean> =>
  dropActions(root, (action) => isRecord(action) && action.type === 'air' && action.canvas === canvasId);

function dropActions(root: string, isLost: (action: unknown) => boolean): Promise<boolean> {
  return changeAutomationsFile(root, ({ automations }) => {
    let isChanged = false;
    for (const matchers of Object.values(isRecord(automations) ? automations : {}).filter(Array.isArray)) {
      for (const matcher of recordsOf(matchers)) {
        if (!Array.isArray(matcher.actions) || !matcher.actions.some(isLost)) continue;
        const others = matcher.actions.filter((action) => !isLost(action));
        if (others.length > 0) matcher.actions = others;
        else matchers.splice(matchers.indexOf(matcher), 1);
        isChanged = true;
      }
    }
    return isChanged;
  });
}
