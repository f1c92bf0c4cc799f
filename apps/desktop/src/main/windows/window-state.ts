/*
 * Keeps the list of open windows in a JSON file, logging a failed write or read instead of passing
 * it on. Saving goes through the file queue and waits for it; loading is synchronous and gives
 * null when there is no file or no usable one.
 */
import { fileExists, filesIn } from '@velto/shared/utils/disk/file-queue';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { isRecord } from '@velto/shared/utils/is-record';
import { mainLog } from '../logger/index.ts';
import { isSavedWindow, type SavedWindow, windowStateFile } from './window-state-file.ts';

export interface WindowState {
  windows: SavedWindow[];
  lastFocusedWorkspaceId?: string;
}

/** Never fails. It happens at each step through the application, which must not wait for the disk. */
export async function saveWindowState(state: WindowState): Promise<void> {
  const files = filesIn(windowStateFile());
  try {
    files.write(windowStateFile(), JSON.stringify(state, null, 2));
    // Awaited inside the try, so that a rejection ends in the catch and success is logged only
    // after the write.
    await files.written();
    mainLog.info('[WindowState] Saved window state:', state.windows.length, 'windows');
  } catch (error) {
    mainLog.error('[WindowState] Failed to save window state:', error);
  }
}

export function loadWindowState(): WindowState | null {
  if (!fileExists(windowStateFile())) return null;
  try {
    const state = readJsonFileSync(windowStateFile());
    if (!isRecord(state) || !Array.isArray(state['windows'])) {
      mainLog.warn('[WindowState] The window state file is invalid and is ignored');
      return null;
    }
    // Counts the entries before the filter: of three with one lacking a numeric width, it logs 3
    // and two are returned.
    mainLog.info('[WindowState] Loaded window state:', state['windows'].length, 'windows');
    // One damaged entry must not keep the application from starting.
    return { ...state, windows: state['windows'].filter(isSavedWindow) };
  } catch (error) {
    mainLog.error('[WindowState] Failed to load window state:', error);
    return null;
  }
}
