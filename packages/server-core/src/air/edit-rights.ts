import {
  canvasChanges,
  findBlock,
  isBusy,
  type AirBlock,
  type AirCanvas,
  type CanvasEdit,
} from '@velto/shared/air/spec';
import { PERMISSION_MODE_ORDER, type PermissionMode } from '@velto/shared/permissions/mode-types';
import { scheduledBlockIds } from './frame-schedules.ts';

export const ASSISTANT_MODE = 'ask' satisfies PermissionMode;

const rightsOf = (mode: PermissionMode = 'safe') => PERMISSION_MODE_ORDER.indexOf(mode);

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
 * assistant, which is no block, may prepare such blocks for the user to run.
 */
export function refuseWiderRights(root: string, before: AirCanvas, after: AirCanvas, originBlockId?: string): void {
  const own = rightsOf(originBlockId ? findBlock(before, originBlockId)?.permissionMode : ASSISTANT_MODE);
  const wider = affectedBlocks(before, after)
    .filter(({ permissionMode }) => rightsOf(permissionMode) > own)
    .find((block) => originBlockId || runsByItself(root, before, block));
  if (!wider) return;
  throw new Error(`Air: block ${wider.id} would run with more permissions than you have. Ask the user to change it.`);
}

/**
 * Whoever asks the user about the assistant's calls sees only the call, and so whether it names Execute. The new words
 * of a block that is in that mode already would pass unseen.
 */
export function requireNamedMode(canvas: AirCanvas, edits: readonly CanvasEdit[]): void {
  const unnamed = edits.find(
    ({ op, block = '', prompt, permission_mode: mode }) =>
      op === 'update_block' &&
      prompt !== undefined &&
      mode === undefined &&
      rightsOf(findBlock(canvas, block)?.permissionMode) > rightsOf(ASSISTANT_MODE),
  );
  if (!unnamed) return;
  throw new Error(`Air: block ${unnamed.block} acts without asking. Give its permission_mode along with a new prompt.`);
}
