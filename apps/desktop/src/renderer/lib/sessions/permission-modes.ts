import { PERMISSION_MODE_ORDER, type PermissionMode } from '@velto/shared/permissions/mode-types';

/** The next mode of the workspace's cycle; one that is not in it leads to the first. */
export function getNextPermissionMode(current: PermissionMode, enabled: readonly PermissionMode[]): PermissionMode {
  const cycle = enabled.length >= 2 ? enabled : PERMISSION_MODE_ORDER;
  return cycle[(cycle.indexOf(current) + 1) % cycle.length] ?? current;
}
