/*
 * Holds the shipped permissions file against real command lines: those it allows must pass the
 * validator and leave a scratch folder unchanged, and those it refuses must be turned down. The
 * same JSON is merged into config with the usual PATH and into bare with one that leads nowhere.
 * canIsolateScripts decides whether the full tables run or only the short DAILY list. The tests
 * that start bash share one scratch folder, which is removed at the end.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { afterAll, describe, expect, it, vi } from 'vitest';
import { FORGET_USER_NAMES } from '../../gate/program-names.ts';
import { confineReading } from '../../gate/read-only-shell.ts';
import { mergePermissions } from '../../rules/permissions-merge.ts';
import { parsePermissionsJson } from '../../rules/permissions-parse.ts';
import { validatePermissionsConfig } from '../../rules/permissions-patterns.ts';
import { PermissionsConfigSchema } from '../../rules/permissions-schema.ts';
import {
  isReadOnlyBashCommandWithConfig,
  judgeCommandLine,
  type SimpleCommand,
  validateBashCommand,
} from '../index.ts';
import { readTable } from './read-table.ts';
import { makeScratchFolder } from './scratch-folder.ts';

const text = readFileSync(
  join(import.meta.dirname, '../../../../../../apps/desktop/resources/permissions/default.json'),
  'utf8',
);
const config = mergePermissions([{ config: parsePermissionsJson(text) }]);
const { PATH } = process.env;
process.env.PATH = '/nowhere';
/** As on Windows, where nothing can confine a program. */
const bare = mergePermissions([{ config: parsePermissionsJson(text) }]);
// Put back at once, because makeScratchFolder copies PATH below and needs it to find bash and git.
process.env.PATH = PATH;
const DAILY = [
  'ls -la src | head -20',
  'cat package.json | jq .scripts',
  'cd src && git status --short && git diff HEAD~1 --stat',
  "git log --oneline -5 -- src; git branch -a; git show HEAD:a.txt; git blame a.txt | grep -n 'x'",
  "find . -name '*.ts' -not -path './node_modules/*' | sort | uniq -c | sort -rn | head",
  "rg -n 'foo|bar' src; grep -rn TODO --include='*.ts' .",
  "sed -n '10,40p' src/main.ts; ps aux | awk '{print $2}'",
  "awk -F, '$3 == 1 {s += $2} END {print s}' a.csv; uniq -c a.txt; tree -L 2; tar -tzf a.tgz",
];
const allowed = canIsolateScripts() ? readTable('allowed') : DAILY;
const walled = canIsolateScripts() ? readTable('walled') : [];
const scratch = makeScratchFolder();
afterAll(() => scratch.dispose());

it('is a valid file whose patterns all speak of the whole command', () => {
  const file = PermissionsConfigSchema.parse(JSON.parse(text));
  expect(validatePermissionsConfig(file)).toEqual([]);
  // Cuts only at a `|` between `$` and `^`. So `^ls$|^pwd` falls into `^ls$` and `^pwd`, and the
  // second part is reported for its missing `$`.
  const open = config.readOnlyBashPatterns.filter(({ source }) =>
    source.split(/(?<=\$)\|(?=\^)/).some((part) => !part.startsWith('^') || !part.endsWith('$')),
  );
  expect(open.map(({ source }) => source)).toEqual([]);
});

it('names no program that an agent knows by an alias of the user', () => {
  const names = new Set<string>();
  const note = ({ name, text }: SimpleCommand) => {
    // The quotes belong to the name, so that a short one isn't found inside a longer one in the
    // line of aliases. Calls that only ask for a version don't count.
    if (!/ (?:--version|-version|-v|-V)$/.test(text)) names.add(`'${name}'`);
    return undefined;
  };
  for (const line of readTable('allowed')) judgeCommandLine(line, note);
  const [aliases] = FORGET_USER_NAMES.split('\n');
  // A Set keeps the order of insertion, so the two exceptions must stand in the order in which the
  // table first uses them.
  expect([...names].filter((name) => !aliases?.includes(name))).toEqual(["'cd'", "'docker'"]);
});

describe('Explore mode with the shipped rules', () => {
  it.each([...allowed, ...walled])('runs %j', (line) => {
    expect(validateBashCommand(line, config.readOnlyBashPatterns)).toEqual({ allowed: true });
  });

  it.each(readTable('refused'))('refuses %j', (line) => {
    expect(isReadOnlyBashCommandWithConfig(line, config)).toBe(false);
  });

  it('runs none of these where nothing confines them, but what people read with all day', () => {
    const runs = (line: string) => isReadOnlyBashCommandWithConfig(line, bare);
    // Filtering and comparing with an empty list makes a failure show the very lines that got
    // through.
    expect([...readTable('refused'), ...readTable('walled')].filter(runs)).toEqual([]);
    expect(DAILY.filter((line) => !runs(line))).toEqual([]);
  });

  it.runIf(canIsolateScripts())('lists packages only behind walls', async () => {
    for (const [name, value] of Object.entries(scratch.env)) vi.stubEnv(name, value);
    const line = 'npm ls --json';
    expect(validateBashCommand(line, config.readOnlyBashPatterns)).toEqual({ allowed: true });
    const confined = confineReading(line, config.readOnlyBashPatterns);
    // Without this the next comparison could hold simply because the same line ran twice.
    expect(confined).not.toBe(line);
    expect(await scratch.run(confined)).toEqual(await scratch.run(line));
  });

  it('changes nothing with any line that it runs', async () => {
    // A shell has its variables from the application, which passes on those that it knows.
    for (const [name, value] of Object.entries(scratch.env)) vi.stubEnv(name, value);
    const before = scratch.snapshot();
    const lines = [...allowed, ...walled];
    const errors: string[] = [];
    const worker = async () => {
      // Four workers share this array. Taking a line is synchronous, so no two of them get the
      // same one.
      for (let line = lines.pop(); line !== undefined; line = lines.pop()) {
        if (walled.includes(line)) {
          // These lines count on confinement, so they never run plainly and there is no plain
          // result to compare with; only the snapshot judges them.
          await scratch.run(confineReading(line, config.readOnlyBashPatterns));
          continue;
        }
        const plain = await scratch.run(line);
        errors.push(plain.errors);
        const confined = confineReading(line, config.readOnlyBashPatterns);
        if (confined === line) continue;
        // Nobody should notice the walls around a program that only reads, but for the settings that git needs in
        // there.
        const { status, output } = await scratch.run(confined);
        const [inside, outside] = [output, plain.output].map((lines) =>
          lines.filter((text) => !text.startsWith('command line:')),
        );
        // The line stands on both sides so that a failure names it.
        expect({ line, status, output: inside }).toEqual({ line, status: plain.status, output: outside });
      }
    };
    await Promise.all(Array.from({ length: 4 }, worker));
    // Compared only once all workers are done, so a difference shows that some line wrote, but not
    // which.
    expect(scratch.snapshot()).toEqual(before);
    // A line that bash or its program rejects changes nothing either, and would prove nothing
    // about the rules.
    expect(errors.filter((message) => /syntax error|invalid option|unrecognized/.test(message))).toEqual([]);
  });
});
