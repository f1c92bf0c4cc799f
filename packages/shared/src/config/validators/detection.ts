import { CONFIG_DIR, normalizePath } from '../../utils/paths.ts';

export type ConfigFileType = 'source' | 'skill' | 'statuses' | 'labels' | 'automations' | 'permissions' | 'tool-icons';

export interface ConfigFileDetection {
  type: ConfigFileType;
  /** The folder name of the source or skill. */
  slug?: string;
  displayFile: string;
}

const WORKSPACE_FILES: readonly [pattern: RegExp, type: ConfigFileType][] = [
  [/^sources\/([^/]+)\/config\.json$/, 'source'],
  [/^skills\/([^/]+)\/SKILL\.md$/, 'skill'],
  [/^statuses\/config\.json$/, 'statuses'],
  [/^labels\/config\.json$/, 'labels'],
  [/^automations\.json$/, 'automations'],
  [/^permissions\.json$/, 'permissions'],
  [/^sources\/([^/]+)\/permissions\.json$/, 'permissions'],
];

/** Tells which of a workspace's configuration files a path names; only the text counts, no link is followed. */
export function detectConfigFileType(filePath: string, workspaceRootPath: string): ConfigFileDetection | null {
  const displayFile = relativeTo(workspaceRootPath, filePath);
  for (const [pattern, type] of displayFile === undefined ? [] : WORKSPACE_FILES) {
    const match = pattern.exec(displayFile!);
    if (match) return { type, ...(match[1] && { slug: match[1] }), displayFile: displayFile! };
  }
  return null;
}

export function detectAppConfigFileType(filePath: string): ConfigFileDetection | null {
  const displayFile = 'tool-icons/tool-icons.json';
  return relativeTo(CONFIG_DIR, filePath) === displayFile ? { type: 'tool-icons', displayFile } : null;
}

function relativeTo(folder: string, filePath: string): string | undefined {
  const root = normalizePath(folder).replace(/\/?$/, '/');
  const path = normalizePath(filePath);
  return path.startsWith(root) ? path.slice(root.length) : undefined;
}
