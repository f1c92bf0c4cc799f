import { homedir } from 'node:os';
import { join } from 'node:path';
import { tryReadJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import type { Bounds } from '../shell/types.ts';

export type WindowBounds = Bounds;

export interface SavedWindow {
  type: 'main';
  /** Empty for an onboarding window. */
  workspaceId: string;
  bounds: WindowBounds;
  maximised?: true;
  zoom?: number;
  focused?: true;
  /** Only its query is used again. */
  url?: string;
}

/**
 * Always below the home folder: `VELTO_CONFIG_DIR` does not move this file. The clients of a named server show none of
 * the workspaces of this machine, and leave its windows as they were.
 */
export const windowStateFile = (): string =>
  join(homedir(), '.velto', process.env['VELTO_SERVER_URL'] ? 'client-window-state.json' : 'window-state.json');

export function isSavedWindow(value: unknown): value is SavedWindow {
  if (!isRecord(value) || typeof value['workspaceId'] !== 'string' || !isRecord(value['bounds'])) return false;
  const { x, y, width, height } = value['bounds'];
  return [x, y, width, height].every(Number.isFinite);
}

/** Silent about a damaged file: that is told when the windows are restored. */
export function readFirstWindow(): SavedWindow | undefined {
  const state = tryReadJsonFileSync(windowStateFile());
  return isRecord(state) && Array.isArray(state['windows']) ? state['windows'].find(isSavedWindow) : undefined;
}
