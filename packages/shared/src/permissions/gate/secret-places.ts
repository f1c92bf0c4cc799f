import { basename, join } from 'node:path';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { expandHome, isPathWithinDirectory, realPath } from './mode-paths.ts';

/** The user's keys, which any program of this machine can decrypt, and the sign-in to WhatsApp. */
const SIGN_IN_FILES = /(?:^|[^\w-])(?:credentials\.enc|messaging[\\/]?whatsapp-auth)(?![\w-])/;
/** What could stand for the first or for the browser's folder: "~/.velto/c*". */
const MAY_FIND_SECRETS = /\.v(?:elto|[elt]{0,3}[*?[][^\s/]{0,9})\/+(?![^\s/{]{0,99}\.[a-df-z])[^\s/]{0,99}[*?[{]/;
/** The same in two steps: "cd ~/.velto; cat c*". */
const FINDS_INSIDE = [
  /\b(?:cd|pushd) \S{0,99}\.velto\/*["']?(?:[\s;&|]|$)/,
  /\s(?:\.\/)?(?=[bc*?[{]\S)(?![^\s/{]{0,99}\.[a-df-z])[^\s/]{0,99}[*?[{]/,
];

/** What a program was started with, and the folders above, which a search goes through. */
const ENVIRONMENT = /^\/proc(?:\/\d+(?:\/task(?:\/\d+)?)?)?(?:\/environ)?$/;

/**
 * A line shows it where all expressions of a group fit: by the file's name, a pattern or a search in a program's
 * folder, or a language of its own. To jq ".env" and "env:" are names in a file. Each is fast over the longest line.
 */
const SHOWS_ENVIRONMENT: readonly (readonly RegExp[])[] = [
  [/(?:\/|name ["']?)environ(?![\w./-])/],
  [/\/proc\/[^/\s]*\/[^\s*?[{%]{0,99}[*?[{%]/],
  [/\b(?:cd|pushd|find|fd|rg|grep) /, /(?<!path) ["']?\/+proc\/+(?:(?:thread-)?self|\d+)\/*(?![\w/])/],
  [/awk /, /\bENVIRON\b/],
  [
    /\bjq /,
    /\$ENV\b|\bjq (?:-\S+ ){0,9}(?<!(?:arg|json|file) )["']?env\b|\bjq [^'"\n]{0,99}["'][^']*(?<![\w."$/-])env\b(?!\s*:|\.json)/,
  ],
];
/** With or without it the shell finds the same file: "/proc/1//e'nviron'". */
const DISGUISE = /(?<=[\w/])['"\\]+(?=[\w/])|(?<=\/)\/+/g;

/**
 * Why a call that only reads isn't harmless, or undefined. The browser's profiles hold the cookies of the sites that
 * the user is signed in to, and agents and servers are started with keys. A command is judged by its text alone, so
 * this stops the plain ways to them and not every one.
 */
export function namesSecrets(toolName: string, input: Record<string, unknown>): string | undefined {
  const { file_path, path, command } = input;
  const line = toolName === 'Bash' && typeof command === 'string' ? command.replace(DISGUISE, '') : '';
  const paths =
    toolName === 'Bash' ? [] : [file_path, path].filter((named) => typeof named === 'string').map(expandHome);
  const profiles = join(CONFIG_DIR, 'browser');
  if (
    line.includes(`${basename(CONFIG_DIR)}/browser`) ||
    SIGN_IN_FILES.test(line) ||
    MAY_FIND_SECRETS.test(line) ||
    FINDS_INSIDE.every((part) => part.test(line)) ||
    paths.some((named) => isPathWithinDirectory(named, profiles) || SIGN_IN_FILES.test(realPath(named)))
  ) {
    return "The user's keys and sign-ins cannot be read.";
  }
  if (
    SHOWS_ENVIRONMENT.some((group) => group.every((part) => part.test(line))) ||
    paths.some((named) => ENVIRONMENT.test(realPath(named)))
  ) {
    return 'What programs were started with holds keys and cannot be read.';
  }
  return undefined;
}
