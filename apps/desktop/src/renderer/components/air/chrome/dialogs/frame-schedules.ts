import { desktopApi } from '../../../../lib/desktop-api.ts';

const EVENT = 'SchedulerTick';

interface Matcher {
  id?: string;
  cron?: string;
  enabled?: boolean;
  actions?: { type?: string; canvas?: string; group?: string }[];
}

export interface CanvasPlace {
  workspaceId: string;
  canvasId: string;
}

/** A frame's schedule is an ordinary automation, which the user may also have written by hand. */
async function readSchedules({ workspaceId, canvasId }: CanvasPlace) {
  const file = (await desktopApi().getAutomations(workspaceId)) as { automations?: Record<string, Matcher[]> } | null;
  return (file?.automations?.[EVENT] ?? []).flatMap(({ actions = [], ...matcher }, index) => {
    const frameIds = actions
      .filter(({ type, canvas }) => type === 'air' && canvas === canvasId)
      .map(({ group }) => group ?? '');
    return frameIds.length > 0 ? [{ ...matcher, index, frameIds }] : [];
  });
}

export async function readCrons(place: CanvasPlace): Promise<Record<string, string>> {
  const running = (await readSchedules(place)).filter(({ enabled }) => enabled !== false);
  return Object.fromEntries(running.flatMap(({ frameIds, cron = '' }) => frameIds.map((id) => [id, cron])));
}

/** Leaves the frame with this one schedule, or with none. */
export async function replaceSchedule(
  place: CanvasPlace,
  frameId: string,
  next?: { name: string; cron: string },
): Promise<void> {
  const { workspaceId, canvasId } = place;
  const old = (await readSchedules(place)).filter(({ frameIds }) => frameIds.includes(frameId));
  // First, so that an expression that the server refuses doesn't cost the schedule that worked.
  if (next) {
    const actions = [{ type: 'air', canvas: canvasId, group: frameId }];
    await desktopApi().createAutomation(workspaceId, EVENT, { ...next, actions });
  }
  for (const { index, id } of old.toReversed()) await desktopApi().deleteAutomation(workspaceId, EVENT, index, id);
}
