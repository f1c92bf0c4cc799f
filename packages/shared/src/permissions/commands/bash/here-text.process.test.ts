import { execFileSync } from 'node:child_process';
import { expect, it } from 'vitest';
import { judgeCommandLine, type SimpleCommand } from './index.ts';

const lineWith = (text: string, rest = '') => `printf %s "$(cat <<'EOF'\n${text}\nEOF\n)"${rest}`;

function readText(line: string): string | undefined {
  const seen: SimpleCommand[] = [];
  const { allowed } = judgeCommandLine(line, (command) => void seen.push(command));
  return allowed ? seen[0]!.words.at(-1)!.value : undefined;
}

/** Where a shell that knows no here-documents sees the end of "$(", if the given signs hide what follows them. */
function findEnd(line: string, hiding: string): number {
  for (let index = line.indexOf('$(') + 2, depth = 1; index < line.length; index++) {
    const sign = line.charAt(index);
    if (sign === '(') depth++;
    if (sign === ')' && --depth === 0) return index;
    if (!hiding.includes(sign)) continue;
    index = line.indexOf(sign === '#' ? '\n' : sign, index + 1);
    if (index < 0) return index;
  }
  return -1;
}

const SIGNS = ['', "'", '"', '`', '#'];
const HIDING = SIGNS.flatMap((a) => SIGNS.flatMap((b) => SIGNS.flatMap((c) => SIGNS.map((d) => a + b + c + d))));

it.each([
  'feat(auth): add a login\n\n- It doesn\'t ask "twice" for `git add` (see the guide); rm -rf is gone\n\nFixes #12 (or so)',
  "Don't",
  'Name it (`--foo`, via run()), also in ("a b") and $HOME, for $5',
  'Say "no',
  'One ` more',
  '# (a) #(b)\n\n',
  'Co-Authored-By: A <a@b.example> && c | d > e {f} <<X',
])('reads the text of %j as every shell does', (text) => {
  const line = lineWith(text);
  expect(readText(line)).toBe(text.trimEnd());
  expect(execFileSync('bash', ['-c', line], { encoding: 'utf8' })).toBe(text.trimEnd());
  const end = line.length - 2;
  expect(HIDING.map((signs) => findEnd(line, signs)).filter((found) => found !== end && found >= 0)).toEqual([]);
});

it.each([
  ['1) first', ''],
  ['"; touch x; "', '; echo ")"'],
  [`it's (a' ) "; touch x; "`, ''],
  ['(\n) "; touch x; "', ''],
  ['(`" ) "; touch x; "', ''],
  ['a\nEOF) "; touch x; "', ''],
  ['a\nEOF\n)"; touch x; "$(cat <<EOF\n$(touch x)', ''],
  [String.raw`\( ) "; touch x; "`, ''],
  ['${a', ''],
  ["Don't", ` 'a`],
  ["Don't", ` && echo ')"; touch x'`],
  ["Don't", '\ntouch x'],
])('asks about %j before %j, of which some shells may run a part', (text, rest) => {
  expect(readText(lineWith(text, rest))).toBeUndefined();
});
