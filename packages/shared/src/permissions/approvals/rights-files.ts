import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, relative, resolve } from 'node:path';
import { realpathIfExists } from '@velto/session-tools-core/runtime/path-security';
import { CONFIG_DIR, normalizePath } from '../../utils/paths.ts';
import { expandHome, isGitPath } from '../gate/mode-paths.ts';

const IN_WORKSPACE =
  /^(?:(?:sources\/[^/]+\/)?(?:config|permissions)\.json|automations\.json|sessions\/[^/]+\/session\.jsonl|(?:flows|tasks|canvases)\/.*)$/i;
const IN_SETTINGS = /^(?:config(?:-defaults)?\.json|permissions\/.*)$/i;
/** The head of a skill, a command or a sub-agent may name hooks. */
const IN_AGENT_SETTINGS = /^(?:settings\.json|(?:skills|commands|agents|plugins)\/.*)$/i;

/** Also for a file that isn't there yet, and whose folders aren't. */
function realPath(path: string): string {
  const parent = resolve(path, '..');
  const isThere = parent === path || existsSync(path);
  return isThere ? realpathIfExists(path) : join(realPath(parent), basename(path));
}

/**
 * Whether a file says what agents may do, or names programs that are started without a question. Whoever may write it
 * unasked may do everything unasked.
 */
export function grantsRights(filePath: string, workspaceRootPath: string): boolean {
  const path = realPath(resolve(expandHome(filePath)));
  const places: [folder: string, files: RegExp][] = [
    [workspaceRootPath, IN_WORKSPACE],
    [CONFIG_DIR, IN_SETTINGS],
    [process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), IN_AGENT_SETTINGS],
  ];
  return (
    isGitPath(filePath) || places.some(([folder, files]) => files.test(normalizePath(relative(realPath(folder), path))))
  );
}
