import { basename, join } from 'node:path';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { expandHome, isPathWithinDirectory, realPath } from './mode-paths.ts';

/** What a program was started with, and the folders above, which a search goes through. */
const ENVIRONMENT = /^\/proc(?:\/\d+(?:\/task(?:\/\d+)?)?)?(?:\/environ)?$/;
const ENVIRONMENT_IN_LINE =
  /\/proc\/\S*\/(?:env|\S*[*?[{])|\bcd \S*\/proc\b[^]*\benv|\bawk [^]*\bENVIRON\b|\bjq (?:-\S+ )*["']?(?:\$ENV|env)\b/;

/**
 * Why a call that only reads isn't harmless, or undefined. The browser's profiles hold the cookies of the sites that the
 * user is signed in to, and agents and servers are started with keys. A command is judged by its text alone, so this stops
 * the plain ways to them and not every one.
 */
export function namesSecrets(toolName: string, input: Record<string, unknown>): string | undefined {
  const { file_path, path, command } = input;
  const line = toolName === 'Bash' && typeof command === 'string' ? command : '';
  const paths =
    toolName === 'Bash' ? [] : [file_path, path].filter((named) => typeof named === 'string').map(expandHome);
  const profiles = join(CONFIG_DIR, 'browser');
  if (
    line.includes(`${basename(CONFIG_DIR)}/browser`) ||
    paths.some((named) => isPathWithinDirectory(named, profiles))
  ) {
    return "The browser's profiles hold the user's sign-ins and cannot be read.";
  }
  if (ENVIRONMENT_IN_LINE.test(line) || paths.some((named) => ENVIRONMENT.test(realPath(named)))) {
    return 'What programs were started with holds keys and cannot be read.';
  }
  return undefined;
}
