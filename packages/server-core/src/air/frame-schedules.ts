import type { AirCanvas } from '@velto/shared/air/spec';
import { changeAutomationsFile, readAutomationsFile } from '@velto/shared/automations/config-file';
import { generateShortId } from '@velto/shared/automations/paths';
import { validateAutomationsConfig } from '@velto/shared/automations/validation';
import type { FrameSchedule } from '@velto/shared/protocol/contract/canvas';
import { isRecord } from '@velto/shared/utils/is-record';

const SCHEDULE_EVENT = 'SchedulerTick';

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

/**
 * Leaves the frame with these schedules alone, and answers those that it had. What else an automation does stays; a
 * schedule that comes back with the id of one that is still there goes back into it.
 */
export async function setFrameSchedules(
  root: string,
  { canvasId, frameId }: { canvasId: string; frameId: string },
  schedules: FrameSchedule[],
): Promise<FrameSchedule[]> {
  const isOwn = (action: unknown) => runsFrame(action, canvasId, [frameId]);
  const actions = [{ type: 'air', canvas: canvasId, group: frameId }];
  const added = schedules.map((schedule) => ({ ...schedule, id: schedule.id || generateShortId(), actions }));
  const { valid, errors } = validateAutomationsConfig({ automations: { [SCHEDULE_EVENT]: added } });
  if (!valid) throw new Error(errors.join('\n'));
  let before: FrameSchedule[] = [];
  await changeAutomationsFile(root, (file) => {
    const events = (file.automations ??= {});
    const listed = isRecord(events) ? (events[SCHEDULE_EVENT] ?? []) : undefined;
    if (!isRecord(events) || !Array.isArray(listed)) throw new Error(`${SCHEDULE_EVENT} is no list of automations`);
    before = recordsOf(listed).flatMap(({ actions: all, ...schedule }) =>
      recordsOf(all).some(isOwn) ? [schedule] : [],
    );
    takeOutActions(listed, isOwn);
    // What it was named after now has an automation of its own, and both would bear that name.
    for (const left of recordsOf(listed)) {
      const isNamesake = schedules.some(({ id, name }) => name && name === left.name && id !== left.id);
      if (isNamesake && before.some(({ id }) => id === left.id)) delete left.name;
    }
    for (const schedule of added) {
      const shared = recordsOf(listed).find(({ id }) => id === schedule.id);
      if (Array.isArray(shared?.actions)) shared.actions.push(...actions);
      else listed.push(schedule);
    }
    events[SCHEDULE_EVENT] = listed;
    return before.length + added.length > 0;
  });
  return before;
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
      isChanged = takeOutActions(matchers, isLost) || isChanged;
    }
    return isChanged;
  });
}

/** An automation that did nothing else goes. Answers whether any had such an action. */
function takeOutActions(matchers: unknown[], isLost: (action: unknown) => boolean): boolean {
  const changed = recordsOf(matchers).filter(({ actions }) => recordsOf(actions).some(isLost));
  for (const matcher of changed) {
    const others = (matcher.actions as unknown[]).filter((action) => !isLost(action));
    if (others.length > 0) matcher.actions = others;
    else matchers.splice(matchers.indexOf(matcher), 1);
  }
  return changed.length > 0;
}
