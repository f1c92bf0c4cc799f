import type { Redirection } from 'unbash';
import { type ValidationReason, type WriteExemption } from '../types.ts';
import { expandBraces } from './braces.ts';
import { checkWordForExpansions, readWord, type ShellWord } from './words.ts';

const FILE_WRITES: ReadonlySet<string> = new Set(['>', '>>', '>|', '&>', '&>>']);
/** Bash itself opens a connection for these names; "~+" and "~sys" can stand for "/dev". */
const NETWORK_FILE = /^(?:\/dev|~.*)\/(?:tcp|udp)\//;

/** "<1-5>/dev/null" is a pattern to zsh, which finds files in folders named 1 to 5, and may find a program. */
const ZSH_NUMBERS = /^\d*-\d*$/;

const EXPLANATIONS: Readonly<Record<string, string>> = {
  '>': 'overwrites file contents',
  '>>': 'appends to file',
  '>&': 'redirects file descriptors',
  '>|': 'forces overwrite (clobber)',
  '<<': 'here-document could inject arbitrary content',
};

export const getRedirectExplanation = (op: string): string =>
  EXPLANATIONS[op] ?? `redirect operator "${op}" modifies file I/O`;

/** Undefined for a redirection that writes nothing, or only where the line may write. */
export function checkRedirect(redirect: Redirection, mayWriteTo?: WriteExemption): ValidationReason | undefined {
  const target = 'target' in redirect ? redirect.target : undefined;
  const expansion = target && checkWordForExpansions(target);
  // "/dev/tc{p..p}/host/80" opens a connection too.
  const isChanged = target && !expansion && expandBraces(target)[0] !== target;
  if (!isChanged && isRedirectSafe(redirect)) return expansion;
  const word = target && !expansion && !isChanged ? readWord(target) : undefined;
  const path = word && !word.isPattern && FILE_WRITES.has(redirect.operator) ? pathOf(word) : undefined;
  if (path !== undefined && hasPlainDescriptor(redirect) && mayWriteTo?.(path)) return undefined;
  const { operator: op } = redirect;
  return { type: 'redirect', op, explanation: getRedirectExplanation(op), ...(path !== undefined && { target: path }) };
}

/** A quoted "~" is a folder of that name, not the home folder. */
const pathOf = ({ value, text }: ShellWord) => (value.startsWith('~') && text !== value ? `./${value}` : value);

/** "{name}>" sets a variable. Bash takes a huge number for an argument, and zsh any of two digits. */
function hasPlainDescriptor({ descriptor }: Redirection): boolean {
  return !descriptor || (descriptor.type === 'FileDescriptor' && descriptor.end - descriptor.pos === 1);
}

const isInput = ({ descriptor }: Redirection) =>
  !descriptor || (descriptor.type === 'FileDescriptor' && descriptor.value === 0);

export function isRedirectSafe(redirect: Redirection): boolean {
  // The shell runs the commands in the body of a here-document, whatever its delimiter is called.
  if (redirect.type === 'HereDoc' || !redirect.target) return false;
  if (!hasPlainDescriptor(redirect)) return false;
  const { value } = redirect.target;
  if (value === '/dev/null') return true;
  // Only the input is kept from being opened again for writing, and under no other number may a program get it.
  if (redirect.operator === '<') {
    return !NETWORK_FILE.test(value) && !ZSH_NUMBERS.test(redirect.target.text) && isInput(redirect);
  }
  // Bash ends "<&-" at the dash, and what follows is a word of the command: "<&-rm ls x" runs rm.
  if (redirect.operator === '<&') return redirect.target.text === '-';
  return redirect.operator === '>&' && /^[12]$/.test(value);
}
