import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { judgeCommandLine, unsafeCommand } from '@velto/shared/permissions/commands/index';

const LINES = 12_000;
/** No word that these can spell is a command of bash's own that does anything. */
const PIECES = [
  String.raw`p p q a 1 2 - -- <& >& <&- >&- >&2 2>&1 >/dev/null </dev/null &>/dev/null < <<< ; | |& && || #`,
  String.raw`' " '' "" \ $ $' { } , ( ) ! = += \c \0 \x2 \u .. [ ] @ :`,
].flatMap((pieces) => pieces.split(' '));
const BLANKS = [' ', ' ', ' ', ' ', '\t', '\n', '\\\n', '\r', '\v', '\f', '\u00a0', '\u2028', '\ufeff', 'time '];
const WORD_END = '\x1f';

/** With no program to be found, bash hands the words of every command to this function. */
const RECORDER = String.raw`PATH=/none
command_not_found_handle() { local words; printf -v words '%s\037' "$@"; printf '%s:%s\0' $n "$words" >>../ran; }
command_not_found_handler() { command_not_found_handle "$@"; }
n=0
while IFS= read -r -d '' -u 8 line; do (eval " $line") </dev/null >/dev/null 2>&1; n=$((n + 1)); done 8<../lines`;

/** The shells in which agents work. A machine without zsh holds only bash to it. */
const SHELLS = {
  bash: ['--norc'],
  // The agent's program takes these away from the user's own shell.
  zsh: '-f -o NO_EXTENDED_GLOB -o NO_BARE_GLOB_QUAL -o NO_BRACE_CCL -o NO_EQUALS'.split(' '),
};
/** To zsh these are no program's name, and no rule allows them. */
const ZSH_WORD = /^(?:time|-|\d+\+?=.*)?$/s;

const pick = (list: string[]) => list[Math.floor(Math.random() * list.length)]!;

function randomLine(): string {
  const length = 2 + Math.floor(Math.random() * 8);
  const pieces = Array.from({ length }, () => pick(Math.random() < 0.3 ? BLANKS : PIECES));
  return (Math.random() < 0.8 ? 'p ' : '') + pieces.join('');
}

/** Lines whose form the check accepts, each with the commands that it was asked to judge. */
function acceptedLines(): Map<string, string[]> {
  const accepted = new Map<string, string[]>();
  while (accepted.size < LINES) {
    const line = randomLine();
    const judged: string[] = [];
    const { allowed } = judgeCommandLine(line, (command) => {
      judged.push(command.words.map(({ value }) => value + WORD_END).join(''));
      return ZSH_WORD.test(command.name) ? unsafeCommand(command) : undefined;
    });
    if (allowed) accepted.set(line, judged);
  }
  return accepted;
}

/** Explore is only as safe as its reading of a line: a shell must run no command whose words the check has not seen. */
export default async function run(): Promise<string[]> {
  await using owned = new AsyncDisposableStack();
  const folder = owned.adopt(mkdtempSync(join(tmpdir(), 'velto-words-')), (path) => rmSync(path, { recursive: true }));
  const cwd = join(folder, 'work');
  mkdirSync(cwd);
  const accepted = [...acceptedLines()];
  writeFileSync(join(folder, 'lines'), accepted.map(([line]) => `${line}\0`).join(''));
  const env = { HOME: folder, LANG: 'C.UTF-8' };
  return Object.entries(SHELLS).map(([shell, args]) => {
    const { error } = spawnSync(shell, [...args, '-c', RECORDER], { cwd, env: { ...env, PATH: process.env.PATH } });
    if (error) return `${shell} is not installed`;
    const ran = readFileSync(join(folder, 'ran'), 'utf8').split('\0').filter(Boolean);
    rmSync(join(folder, 'ran'));
    const faults = ran.flatMap((record) => findFault(record, accepted));
    faults.push(...readdirSync(cwd).map((name) => `a file was written: ${JSON.stringify(name)}`));
    if (faults.length > 0)
      throw new Error(`${faults.length} differences in ${shell}:\n${faults.slice(0, 40).join('\n')}`);
    return `${shell} ran ${ran.length} commands from ${LINES} random lines, each with the words that the check had seen`;
  });
}

function findFault(record: string, accepted: [line: string, judged: string[]][]): string[] {
  const [index, words] = record.split(/:(.*)/s) as [string, string];
  const [line, judged] = accepted[Number(index)]!;
  return judged.includes(words) ? [] : [JSON.stringify({ line, words, judged }).replaceAll('\\u001f', '·')];
}
