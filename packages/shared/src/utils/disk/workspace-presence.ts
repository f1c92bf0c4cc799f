import { existsSync, statSync } from 'node:fs';
import { join, sep } from 'node:path';
import { type EngineText, say } from '../../i18n/say.ts';
import { EngineError } from '../../i18n/engine-error.ts';

/** Which folder stood at each path when this process last found a workspace there. */
const seen = new Map<string, string | undefined>();

function identityOf(root: string): string | undefined {
  try {
    const { dev, ino } = statSync(root, { bigint: true });
    return `${dev} ${ino}`;
  } catch {
    return undefined;
  }
}

export const noteWorkspaceFolder = (root: string): void => void seen.set(root, identityOf(root));

/** For one whose drive was away already when this process began. */
export const noteWorkspaceAway = (root: string): void => void seen.set(root, 'away');

/** As at a start; for tests, which use one path for many workspaces. */
export const forgetWorkspaceFolders = (): void => seen.clear();

/**
 * The workspace was here and has been moved, or its drive has gone. A folder that some save has made in its place
 * meanwhile is not the workspace.
 */
export const isWorkspaceAway = (root: string): boolean =>
  seen.has(root) && seen.get(root) !== identityOf(root) && !existsSync(join(root, 'config.json'));

export const describeAway = (root: string): EngineText => say('engine.folder.workspaceAway', { path: root });

/** Before a change: it would go into a folder that is made for it, and be gone when the real one is back. */
export function requireWorkspacePresent(root: string): void {
  if (isWorkspaceAway(root)) throw new EngineError(describeAway(root));
}

/** The same for who knows only the path of what lies in the workspace. */
export function requirePresentAbove(path: string): void {
  for (const root of seen.keys()) if (path.startsWith(root + sep)) requireWorkspacePresent(root);
}
