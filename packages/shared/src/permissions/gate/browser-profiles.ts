import { basename, join } from 'node:path';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { expandHome, isPathWithinDirectory } from './mode-paths.ts';

/**
 * The browser's profiles hold the cookies of the sites that the user is signed in to. A command is judged by its
 * text alone, so this stops the plain ways to them and not every one.
 */
export function namesBrowserProfile(toolName: string, { file_path, path, command }: Record<string, unknown>): boolean {
  if (toolName === 'Bash') return typeof command === 'string' && command.includes(`${basename(CONFIG_DIR)}/browser`);
  const profiles = join(CONFIG_DIR, 'browser');
  return [file_path, path].some(
    (named) => typeof named === 'string' && isPathWithinDirectory(expandHome(named), profiles),
  );
}
