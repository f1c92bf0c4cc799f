import { findBlock, GROUP_SESSION_FIELDS, RUN_FIELDS, withFieldsOf } from '@velto/shared/air/spec';
import type { AirCanvas, AirGroup } from '@velto/shared/air/spec';

/** Whether the chat no longer is what its session remembers. What was never sent is not in the session. */
function hasDiverged(stored: AirCanvas, before: AirGroup, incoming: AirCanvas, after: AirGroup): boolean {
  return before.blockIds.some((id, index) => {
    if (after.blockIds[index] !== id) return true;
    const block = findBlock(stored, id);
    const hasRun = block && (block.sessionId !== undefined || block.status === 'done');
    return hasRun && block.prompt !== findBlock(incoming, id)?.prompt;
  });
}

/** A window's canvas, with all that a window may not change taken from the stored one. */
export function withEngineFields(stored: AirCanvas, incoming: AirCanvas, isInFlight: (blockId: string) => boolean) {
  const blocks = incoming.blocks.map((block) => {
    const running = isInFlight(block.id) && findBlock(stored, block.id);
    return running ? withFieldsOf(block, running, RUN_FIELDS) : block;
  });
  const groups = incoming.groups?.map((group) => {
    const before = stored.groups?.find(({ id }) => id === group.id);
    const keepsSession = before?.sessionId && !hasDiverged(stored, before, incoming, group);
    return withFieldsOf(group, keepsSession ? before : {}, GROUP_SESSION_FIELDS);
  });
  return withFieldsOf<AirCanvas>({ ...incoming, blocks, groups }, stored, ['name', 'icon', 'deletedAt']);
}
