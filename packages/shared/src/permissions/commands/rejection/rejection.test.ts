/*
 * Checks what an agent is told when a command or a path is refused, and the helpers that find it
 * out. configOf sends a plain object through the same parsing and merging as the text of a
 * permissions file, and refusal turns a command into the final message, or into 'allowed' when
 * there is no reason against it. The later tables call the helpers directly, without any
 * configuration.
 */
import { expect, it } from 'vitest';
import { mergePermissions } from '../../rules/permissions-merge.ts';
import { parsePermissionsJson } from '../../rules/permissions-parse.ts';
import type { PermissionsConfigFile } from '../../rules/permissions-schema.ts';
import {
  extractBashWriteTarget,
  formatBashRejectionMessage,
  getBashRejectionReason,
  getPathHint,
  looksLikeCmdBuiltin,
  normalizeWindowsPathsForBashParser,
} from './index.ts';
import { compilePartial, matchLength } from './partial-match.ts';

const configOf = (file: PermissionsConfigFile) =>
  mergePermissions([{ config: parsePermissionsJson(JSON.stringify(file)) }]);

function refusal(command: string, file: PermissionsConfigFile): string {
  const config = configOf(file);
  const reason = getBashRejectionReason(command, config);
  return reason ? formatBashRejectionMessage(reason, config) : 'allowed';
}

it.each([
  ['ls\0x', 'Bash command blocked: contains "\\0" character. Null byte can truncate strings unexpectedly. Switch to Ask or Allow All mode (SHIFT+TAB) to run it.'],
  ['ls > out.txt', 'Bash command blocked: contains ">" operator. This overwrites file contents. Run commands separately or switch to Ask mode.'],
  ['echo $(date)', 'Bash command blocked: contains $() syntax. Command substitution $(...) executes embedded commands (found in: $(date)). Switch to Ask or Allow All mode (SHIFT+TAB) to run it.'],
])('words the refusal of %j', (command, message) => {
  expect(refusal(command, { allowedBashPatterns: ['^(ls|echo)\\b'] })).toBe(message);
}); // prettier-ignore

it('says how far a command was fine, and what was meant', () => {
  const kubectl = { pattern: '^kubectl (get|describe) ', comment: 'kubectl get and describe' };
  const lines = refusal('kubectl descrbe pods', { allowedBashPatterns: [kubectl] }).split('\n');
  // `kubectl ` makes 8 characters and `descr` 5 more; then the pattern wants an `i` where the
  // command has a `b`.
  expect(lines).toContain('Matched: `kubectl descr` (13 chars)');
  // Now the pattern knows only `get`, so the command already fails at the `d`, and `describe` is
  // named by nothing but the comment of the pattern.
  const plain = refusal('kubectl descrbe pods', { allowedBashPatterns: [{ ...kubectl, pattern: '^kubectl get' }] });
  expect(plain.split('\n')).toEqual(
    expect.arrayContaining([
      'Matched: `kubectl ` (8 chars)',
      'Failed at: `descrbe` (position 8)',
      'Did you mean `kubectl describe` instead of `kubectl descrbe`?',
    ]),
  );
  expect(refusal('git --no-pager log', { allowedBashPatterns: ['^git log'] })).toContain('or use: `git log ...`');
});

it('gives the advice that was written for a command', () => {
  const blockedCommandHints = [
    { command: 'Printf', reason: 'No.', tryInstead: ['echo'], whenNotMatching: '^printf %s' },
  ];
  // The hint is found although the command has a path in front and the hint a capital letter.
  expect(refusal('/usr/bin/printf x', { blockedCommandHints })).toContain('Why: No.\nTry instead:\n  • echo');
  expect(refusal('printf %s', { blockedCommandHints })).not.toContain('Why');
});

// In `abcdx` the group takes `b` and then `cd`, which makes 4 with the `a`. In `aaaab` the fourth
// `a` finds no step, since `a{2,3}` is used up and the other branch ended after one. The last
// pattern exceeds the size limit, so there is nothing to follow.
it.each([
  ['^a(b|cd)*e$', 'abcdx', 4],
  ["^('?)x\\1 y$", "'x' z", 4],
  ['^rg(?: (?!--pre)\\S+)*$', 'rg a --pre', 4],
  ['^a{2,3}b|^ac$', 'aaaab', 3],
  ['^[^\\s-]+$', 'ab cd', 2],
  ['^((a{90}){90}){90}$', 'a', undefined],
])('follows %s along %j for %s characters', (source, text, length) => {
  const pattern = compilePartial(source);
  expect(pattern && matchLength(pattern, text)).toBe(length);
});

it.each([
  ['echo hi > "/tmp/out file.txt"', '/tmp/out file.txt'],
  ["bash -c 'echo hi > /tmp/a.txt'", '/tmp/a.txt'],
  ['ls >> log.txt', 'log.txt'],
  ['ls 2>&1', undefined],
  ['ls > /dev/null', undefined],
  ["Get-Process | Out-File -FilePath 'C:\\p.txt'", 'C:\\p.txt'],
])('finds what %j writes', (command, target) => {
  expect(extractBashWriteTarget(command)).toBe(target);
});

// Within double quotes only a backslash before a quote or another backslash is turned, so the one
// in `\build` stays. Outside quotes it takes a drive letter, which `\n` lacks.
it.each([
  ['type C:\\Users\\me\\notes.txt', 'type C:/Users/me/notes.txt'],
  ['dir "C:\\build\\"', 'dir "C:\\build/"'],
  ["cat 'C:\\a' \\n", "cat 'C:\\a' \\n"],
  ['cat "a\\\\b\\n', 'cat "a//b\\n'],
])('turns the backslashes of paths in %j', (command, normalized) => {
  expect(normalizeWindowsPathsForBashParser(command)).toBe(normalized);
});

it('knows the commands of the Windows prompt', () => {
  const lines = ['copy a.txt b.txt', 'if exist build echo yes', 'set A=1', 'copy /y a b', 'ls', 'copyfile a'];
  // `copy /y a b` drops out because the expression wants a word character after the space, and
  // `copyfile a` because it wants a space after `copy`.
  expect(lines.filter(looksLikeCmdBuiltin)).toEqual(lines.slice(0, 3));
});

// The targets meet the four hints of getPathHint in the order of its checks. The first differs
// from the own session only in case, the second in the number.
it.each([
  ['/h/.velto/workspaces/w/sessions/s1/x.md', 'subfolder'],
  ['/h/.velto/workspaces/w/sessions/S2/plans/x.md', 'Current session is "S1"'],
  ['/h/.velto/workspaces/w/x.md', 'not the workspace root'],
  ['/tmp/x.md', 'from <session_state>'],
])('tells an agent that aimed at %s what is wrong', (target, hint) => {
  expect(getPathHint(target, '/h/.velto/workspaces/w/sessions/S1/plans')).toContain(hint);
});
