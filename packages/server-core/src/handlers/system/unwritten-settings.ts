import { existsSync } from 'node:fs';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { LABEL_CONFIG_FILE, loadLabelConfig, saveLabelConfig } from '@velto/shared/labels/config';
import { loadStatusConfig, saveStatusConfig, STATUS_CONFIG_FILE } from '@velto/shared/statuses/store';
import { untilWritten } from '@velto/shared/utils/disk/awaited-writes';
import { normalizePath } from '@velto/shared/utils/paths';
import { loadViewsConfig, saveViewsConfig, VIEWS_FILE } from '@velto/shared/views/storage';
import { placeOf, type WorkspaceFile } from '@velto/shared/workspaces/places';

const WRITERS: Partial<Record<WorkspaceFile, (root: string) => void>> = {
  [LABEL_CONFIG_FILE]: (root) => saveLabelConfig(root, loadLabelConfig(root)),
  [STATUS_CONFIG_FILE]: (root) => saveStatusConfig(root, loadStatusConfig(root)),
  [VIEWS_FILE]: (root) => saveViewsConfig(root, loadViewsConfig(root)),
};

/** A workspace in a repository has no file of its defaults until somebody wants to change them. Answers where it is. */
export async function writeSettingsToEdit(workspaceId: string | undefined, path: string): Promise<string> {
  const root = workspaceId && getWorkspaceByNameOrId(workspaceId)?.rootPath;
  if (!root || existsSync(path)) return path;
  const names = Object.keys(WRITERS) as WorkspaceFile[];
  const name = names.find((one) => normalizePath(placeOf(root, one)) === normalizePath(path));
  if (!name) return path;
  // A new file can still move out of git's way.
  await untilWritten(() => WRITERS[name]!(root));
  return placeOf(root, name);
}
