import { homedir } from 'node:os';
import { realpathIfExists } from '@velto/session-tools-core/runtime/path-security';
import { isForeignShare } from '../../utils/network/foreign-share.ts';
import { judgeCommandLine, type SimpleCommand } from '../commands/index.ts';

export const FOREIGN_SHARE_REFUSAL =
  "This names a computer in the network that the chat's folder is not on. Windows would send the user's login there. Switch to Ask or Allow All mode to reach it.";

const PATH_FIELD = /path|file|folder|dir|root|cwd|attachment/i;

/** What a call gives as a path, however deep: a list of attachments holds texts or records. */
function pathsIn(value: unknown, isPath: (field: string) => boolean, isNamed = false): string[] {
  if (typeof value === 'string') return isNamed ? [value] : [];
  return Object.entries(value ?? {}).flatMap(([field, each]) => pathsIn(each, isPath, isNamed || isPath(field)));
}

/** As in "--output=//host/a", "-o//host/a", "file://host/a" and in a program's own script. */
const BEFORE_PATH = /[\s=,;@'"<>()|]+|^-\w(?=[\\/])|\bfile:(?:[\\/]{2}(?=[\\/]))?/i;
/**
 * Not a comment or a pattern that is searched for, as "//TODO" and "\\.ts$", nor what Git's shell needs two slashes
 * for: "cmd //c", "docker -v //c/work".
 */
const SHARE_IN_LINE =
  /^[\\/](?:(?:\?\?|proc[\\/]+sys|[\\/][.?])[\\/]|[\\/]+(?=[^\\/]*[\\/.\d])[^\\/.?*+^|()[\]{}][^\\/?*+^|()[\]{}]+(?:[\\/]|$))/i;
/** In a line that can't be read, a doubled backslash may stand for one: "\\bword\\b". */
const HAS_SINGLE_SLASH = /[^\\/][\\/][^\\/]/;

function sharesInLine(line: string): string[] {
  const words: string[] = [];
  const note = (...more: string[]) => void words.push(...more.flatMap((word) => [word, ...word.split(BEFORE_PATH)]));
  const judge = ({ words: given }: SimpleCommand) => {
    note(...given.map(({ value }) => value));
    return undefined;
  };
  const { allowed } = judgeCommandLine(line, judge, (target) => {
    note(target);
    return true;
  });
  // Such a line is refused or asked about, but not before a look at the file that it would write.
  if (!allowed) words.push(...line.split(BEFORE_PATH).filter((word) => HAS_SINGLE_SLASH.test(word)));
  return words.filter((word) => SHARE_IN_LINE.test(word));
}

/**
 * Whether a call leads to a computer that the user has chosen no folder on. To be asked before any other check, since
 * those look at the real paths.
 */
export function namesForeignShare(
  toolName: string,
  input: Record<string, unknown>,
  folders: readonly (string | undefined)[],
): boolean {
  if (process.platform !== 'win32') return false;
  const isPath = (field: string) => PATH_FIELD.test(field) || (field === 'pattern' && /^(?:Glob|Find)$/.test(toolName));
  const paths = toolName === 'Bash' ? sharesInLine(String(input.command)) : pathsIn(input, isPath);
  const chosen = [homedir(), ...folders.filter((folder) => folder !== undefined)];
  const isForeign = (known: readonly string[]) => paths.some((path) => isForeignShare(path, known));
  // A drive's letter may stand for a share.
  return isForeign(chosen) && isForeign([...chosen, ...chosen.map(realpathIfExists)]);
}
