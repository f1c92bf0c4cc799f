import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { atomicWriteFileSync, readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { mainLog } from '../logger/index.ts';
import type { Bounds } from '../shell/types.ts';

export type WindowBounds = Bounds;

export interface SavedWindow {
  type: 'main';
  /** Empty for an onboarding window. */
  workspaceId: string;
  bounds: WindowBounds;
  focused?: true;
  /** Only its query is used again. */
  url?: string;
}

export interface WindowState {
  windows: SavedWindow[];
  lastFocusedWorkspaceId?: string;
}

/** Always below the home folder: `VELTO_CONFIG_DIR` does not move this file. */
const folder = () => join(homedir(), '.velto');
const stateFile = () => join(folder(), 'window-state.json');

export function saveWindowState(state: WindowState): void {
  try {
    mkdirSync(folder(), { recursive: true });
    atomicWriteFileSync(stateFile(), JSON.stringify(state, null, 2));
    mainLog.info('[WindowState] Saved window state:', state.windows.length, 'windows');
  } catch (error) {
    mainLog.error('[WindowState] Failed to save window state:', error);
  }
}

export function loadWindowState(): WindowState | null {
  if (!existsSync(stateFile())) return null;
  try {
    const state = readJsonFileSync(stateFile());
    if (!isRecord(state) || !Array.isArray(state['windows'])) {
      mainLog.warn('[WindowState] The window state file is invalid and is ignored');
      return null;
    }
    mainLog.info('[WindowState] Loaded window state:', state['windows'].length, 'windows');
    // One damaged entry must not keep the application from starting.
    return { ...state, windows: state['windows'].filter(isSavedWindow) };
  } catch (error) {
    mainLog.error('[WindowState] Failed to load window state:', error);
    return null;
  }
}

function isSavedWindow(value: unknown): value is SavedWindow {
  if (!isRecord(value) || typeof value['workspaceId'] !== 'string' || !isRecord(value['bounds'])) return false;
  const { x, y, width, height } = value['bounds'];
  return [x, y, width, height].every(Number.isFinite);
}
