import {
  canvasChanges,
  findBlock,
  isBusy,
  isLive,
  type AirBlock,
  type AirCanvas,
  type CanvasEdit,
} from '@velto/shared/air/spec';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { isFreer } from '@velto/shared/permissions/reach';
import { scheduledBlockIds } from './frame-schedules.ts';

export const ASSISTANT_MODE = 'ask' satisfies PermissionMode;

/** An answer that is fed to a block becomes part of what it is told, so a change reaches all that follows it. */
function affectedBlocks(before: AirCanvas, after: AirCanvas): AirBlock[] {
  const stored = new Set(before.blocks);
  const { added = [], removed = [] } = canvasChanges(before, after).edges ?? {};
  const ids = new Set([
    ...after.blocks.filter((block) => !stored.has(block)).map(({ id }) => id),
    ...[...added, ...removed].map(({ to }) => to),
  ]);
  for (const id of ids) for (const { from, to } of after.edges) if (from === id) ids.add(to);
  return after.blocks.filter(({ id }) => ids.has(id));
}

/** While blocks run, any other may be the next of their job. */
function runsByItself(root: string, before: AirCanvas, { id }: AirBlock): boolean {
  if (!findBlock(before, id)) return false;
  return before.blocks.some(({ status }) => isBusy(status)) || scheduledBlockIds(root, before).includes(id);
}

/**
 * A running or scheduled frame runs what it finds, so an agent could have a block do what it may not do itself. The
 * assistant, which is no block, may prepare such blocks for the user to run. Whoever asks the user about its calls sees
 * only the call, and so whether that names Execute: what a block in that mode is told anew, also by way of those that
 * feed it, would else pass unseen.
 */
export function refuseWiderRights(
  root: string,
  before: AirCanvas,
  after: AirCanvas,
  { originBlockId, edits = [] }: { originBlockId?: string; edits?: readonly CanvasEdit[] },
): void {
  const own = originBlockId ? (findBlock(before, originBlockId)?.permissionMode ?? 'safe') : ASSISTANT_MODE;
  const freer = affectedBlocks(before, after).filter(({ permissionMode = 'safe' }) => isFreer(permissionMode, own));
  const refused = freer.find((block) => originBlockId || runsByItself(root, before, block));
  if (refused) {
    throw new Error(
      `Air: block ${refused.id} would run with more permissions than you have. Ask the user to change it.`,
    );
  }
  const isNamed = (id: string) => edits.some(({ block, permission_mode: mode }) => block === id && mode !== undefined);
  const unnamed = freer.find((block) => isLive(block) && findBlock(before, block.id) && !isNamed(block.id));
  if (!unnamed) return;
  throw new Error(
    `Air: block ${unnamed.id} acts without asking, and this changes what it is told. Give its permission_mode, too, in an update_block of the same call.`,
  );
}
