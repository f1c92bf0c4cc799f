/*
 * Recognises configuration files by their path and says which validator type they belong to. A
 * path is made relative to its root, translated to its usual place and matched against the
 * patterns; a match that turns out to be foreign gives null. `validateConfigFileContent` takes the
 * resulting detection.
 */
import { CONFIG_DIR, normalizePath } from '../../utils/paths.ts';
import { isFileForeign, isWorkspaceFile, usualPathOf } from '../../workspaces/places.ts';
import { isRecordForeign } from '../../workspaces/records.ts';

export type ConfigFileType = 'source' | 'skill' | 'statuses' | 'labels' | 'automations' | 'permissions' | 'tool-icons';

export interface ConfigFileDetection {
  type: ConfigFileType;
  /** The folder name of the source or skill. */
  slug?: string;
  /**
   * The path relative to its root as it was given, not the usual path that the patterns saw.
   */
  displayFile: string;
}

/**
 * The patterns cover the whole relative path, and the first group, if there is one, is the slug.
 * "sources/a/b/config.json" matches none, since a slug can't contain a slash.
 */
const WORKSPACE_FILES: readonly [pattern: RegExp, type: ConfigFileType][] = [
  [/^sources\/([^/]+)\/config\.json$/, 'source'],
  [/^skills\/([^/]+)\/SKILL\.md$/, 'skill'],
  [/^statuses\/config\.json$/, 'statuses'],
  [/^labels\/config\.json$/, 'labels'],
  [/^automations\.json$/, 'automations'],
  [/^permissions\.json$/, 'permissions'],
  [/^sources\/([^/]+)\/permissions\.json$/, 'permissions'],
];

/** A project's own file of such a name has a form of its own. */
function isForeign(root: string, displayFile: string, slug = ''): boolean {
  if (isWorkspaceFile(displayFile)) return isFileForeign(root, displayFile);
  return displayFile.startsWith('sources/') && isRecordForeign(root, 'source', slug);
}

/** Tells which of a workspace's configuration files a path names; no link is followed. */
export function detectConfigFileType(filePath: string, workspaceRootPath: string): ConfigFileDetection | null {
  const displayFile = relativeTo(workspaceRootPath, filePath);
  if (displayFile === undefined) return null;
  for (const [pattern, type] of WORKSPACE_FILES) {
    const match = pattern.exec(usualPathOf(displayFile));
    if (!match) continue;
    const [, slug] = match;
    // The first match decides; a foreign file isn't tried against the remaining patterns. `slug`
    // is left out where the pattern has no group.
    return isForeign(workspaceRootPath, displayFile, slug) ? null : { type, ...(slug && { slug }), displayFile };
  }
  return null;
}

export function detectAppConfigFileType(filePath: string): ConfigFileDetection | null {
  const displayFile = 'tool-icons/tool-icons.json';
  return relativeTo(CONFIG_DIR, filePath) === displayFile ? { type: 'tool-icons', displayFile } : null;
}

function relativeTo(folder: string, filePath: string): string | undefined {
  // The root ends in exactly one added or kept slash, so "/ws2/labels/config.json" doesn't count
  // as inside "/ws".
  const root = normalizePath(folder).replace(/\/?$/, '/');
  const path = normalizePath(filePath);
  return path.startsWith(root) ? path.slice(root.length) : undefined;
}
