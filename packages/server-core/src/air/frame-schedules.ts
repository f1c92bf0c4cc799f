import { changeAutomationsFile } from '@velto/shared/automations/config-file';
import { isRecord } from '@velto/shared/utils/is-record';

const recordsOf = (list: unknown) => (Array.isArray(list) ? list.filter(isRecord) : []);

/** An automation names a frame together with its canvas, so it would lose a frame that has moved. */
export async function moveFrameSchedules(root: string, fromId: string, toId: string, frameIds: readonly unknown[]) {
  await changeAutomationsFile(root, ({ automations }) => {
    const moved = Object.values(isRecord(automations) ? automations : {})
      .flatMap(recordsOf)
      .flatMap(({ actions }) => recordsOf(actions))
      .filter(({ type, canvas, group }) => type === 'air' && canvas === fromId && frameIds.includes(group));
    for (const action of moved) action.canvas = toId;
    return moved.length > 0;
  });
}
