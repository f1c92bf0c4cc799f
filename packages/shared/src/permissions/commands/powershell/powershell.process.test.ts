/*
 * Checks the verdicts on PowerShell lines without PowerShell: a shell script called "pwsh" comes
 * first in PATH and prints the tree.json of a temporary folder. A test first writes that file and
 * then asks about a line, so the verdict rests on the tree laid down and not on how PowerShell
 * would parse the text. The tests share the folder, the file and the imported module, so each has
 * to lay down its own answer before it asks.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { mergePermissions } from '../../rules/permissions-merge.ts';
import { parsePermissionsJson } from '../../rules/permissions-parse.ts';

/** Stands in for PowerShell: it answers every line with the tree that the test has laid down. */
const FAKE = (folder: string) => `#!/bin/sh\n[ "$5" = -File ] && cat "${folder}/tree.json"\nexit 0\n`;

const folder = mkdtempSync(join(tmpdir(), 'velto-pwsh-'));
const path = process.env.PATH;
/**
 * Only a type, which loads nothing: the module itself must not run before PATH leads to the
 * script.
 */
let commands: typeof import('../index.ts');

beforeAll(async () => {
  writeFileSync(join(folder, 'pwsh'), FAKE(folder));
  chmodSync(join(folder, 'pwsh'), 0o755);
  // In front of the old PATH, so that the script is found before an installed pwsh.
  process.env.PATH = [folder, path].join(delimiter);
  // PowerShell is looked for once in a process.
  vi.resetModules();
  commands = await import('../index.ts');
  commands.setPowerShellValidatorRoot(folder);
});

afterAll(() => {
  process.env.PATH = path;
  // Drops the module that has found the script, so a later import looks for PowerShell anew.
  vi.resetModules();
  rmSync(folder, { recursive: true });
});

type Node = Record<string, unknown>;
const word = (Value: string): Node => ({ Type: 'StringConstantExpressionAst', Text: Value, Value });
const option = (name: string): Node => ({ Type: 'CommandParameterAst', Text: `-${name}`, ParameterName: name });
/**
 * The text is the type's name unless the fields bring their own, as they are spread last.
 */
const node = (Type: string, fields: Node = {}): Node => ({ Type, Text: Type, ...fields });
/**
 * Strings with a dash become parameters, others plain words, and nodes stay as they are: "-Path"
 * gets the text "-Path" and the name "Path". What is in "more" wins, which is how a row sets
 * another InvocationOperator.
 */
const command = (words: (string | Node)[], more: Node = {}): Node => {
  const CommandElements = words.map((item) => {
    if (typeof item !== 'string') return item;
    return item.startsWith('-') ? option(item.slice(1)) : word(item);
  });
  return node('CommandAst', { InvocationOperator: 'Unknown', CommandElements, ...more });
};
const pipeline = (...PipelineElements: Node[]) => node('PipelineAst', { PipelineElements });
const redirectTo = (target: string) => ({
  Redirections: [node('FileRedirectionAst', { Location: word(target) })],
});

/**
 * Replaces the whole answer, so only the latest tree counts.
 */
function answerWith(...Statements: Node[]) {
  const ast = node('ScriptBlockAst', { EndBlock: node('NamedBlockAst', { Statements }) });
  writeFileSync(join(folder, 'tree.json'), JSON.stringify({ success: true, ast, parseErrors: [] }));
}

/**
 * "^Remove-Item" is listed so that the rows expecting "unsafe_command" prove something: the cmdlet
 * is refused although a pattern allows it. No pattern names "timeout", so "timeout 60 Get-Date"
 * can pass only by the command it starts.
 */
const allowed = [
  '^get-childitem( .*)?$',
  '^Get-Content( .*)?$',
  '^Get-Item .*',
  '^Remove-Item',
  '^Get-Date$',
  '^grep .*',
];
const config = mergePermissions([{ config: parsePermissionsJson(JSON.stringify({ allowedBashPatterns: allowed })) }]);
let count = 0;

const check = (...statements: Node[]) => {
  // The tree has to be in place before the line is judged, since the script reads it when it is
  // run.
  answerWith(...statements);
  // Answers are remembered by line.
  const result = commands.validatePowerShellCommand(`line ${count++}`, config.readOnlyBashPatterns);
  return result.allowed ? 'allowed' : result.reason.type;
};

it.each([
  ['a pattern in another case', 'allowed', pipeline(command(['Get-ChildItem', '-Path', 'src']))],
  ['a command that starts another', 'allowed', pipeline(command(['timeout', '60', 'Get-Date']))],
  ['a dangerous cmdlet', 'unsafe_command', pipeline(command(['Remove-Item', 'build']))],
  ['a dangerous cmdlet in brackets', 'unsafe_command',
    node('ParenExpressionAst', { Pipeline: pipeline(command(['Remove-Item', 'x'])) })],
  ['an assignment', 'assignment', node('AssignmentStatementAst')],
  ['a script that runs in this scope', 'dot_sourcing', pipeline(command(['./a.ps1'], { InvocationOperator: 'Dot' }))],
  ['a called script', 'script_block', pipeline(command(['./a.ps1'], { InvocationOperator: 'Ampersand' }))],
  ['a file that is written', 'redirect', pipeline(command(['Get-Date'], redirectTo('out.txt')))],
  ['output that is dropped', 'allowed', pipeline(command(['Get-Date'], redirectTo('$null')))],
  ['a block of script', 'script_block', pipeline(command(['Get-Item', node('ScriptBlockExpressionAst')]))],
  ['a command inside a string', 'subexpression',
    pipeline(command(['Get-Item', node('ExpandableStringExpressionAst', { NestedExpressions: node('SubExpressionAst') })]))],
  ['a method that starts programs', 'invoke_expression', node('InvokeMemberExpressionAst', { Member: word('Start') })],
  ['a command in the background', 'background_execution', node('PipelineChainAst', { Background: true })],
] as const)('judges %s: %s', (_name, expected, statement) => {
  expect(check(statement)).toBe(expected);
}); // prettier-ignore

it.each([
  // To PowerShell "--%" takes the rest of the line for one argument.
  ['grep -in a --% ; rm x', false],
  ['GREP -in a file', false],
  ['grep -in a file', true],
  ['GET-CHILDITEM -in x', true],
])('lets a shell run %j only when a shell, too, would only read (%s)', (line, isAllowed) => {
  // The tree holds just the first word, "-in" and "a", whatever else the line says. For "grep -in
  // a --% ; rm x" it shows a harmless grep, so the refusal has to come from reading the line as a
  // shell does.
  answerWith(pipeline(command([line.split(' ')[0]!, '-in', 'a'])));
  expect(commands.isReadOnlyBashCommandWithConfig(line, config)).toBe(isAllowed);
});

it('needs no PowerShell for what a shell understands', () => {
  // This is no JSON, so a verdict that needs the tree fails. The plain grep passes all the same,
  // while "Get-ChildItem src" is refused.
  writeFileSync(join(folder, 'tree.json'), 'Running scripts is disabled on this system');
  expect(commands.isReadOnlyBashCommandWithConfig('grep -in todo a.txt', config)).toBe(true);
  expect(commands.isReadOnlyBashCommandWithConfig('grep -in todo a.txt > b.txt', config)).toBe(false);
  expect(commands.isReadOnlyBashCommandWithConfig('Get-ChildItem src', config)).toBe(false);
});

it('finds the files that a line reads and writes', () => {
  // The line asked about below names no files, so both targets can come only from the tree; the
  // blank in "a b.txt" shows that a name is kept whole.
  answerWith(pipeline(command(['Get-Content', '-LiteralPath', 'a b.txt']), command(['Out-File', 'out.txt'])));
  expect(commands.extractPowerShellReadTarget('read and write')).toBe('a b.txt');
  expect(commands.extractPowerShellWriteTarget('read and write')).toBe('out.txt');
  // The same line is asked about with and without this exemption, so the written file alone
  // decides.
  const mayWrite = (target: string) => target === 'out.txt';
  expect(commands.getBashRejectionReason('Get-Content a | Out-File out.txt', config, mayWrite)).toBeUndefined();
  expect(commands.getBashRejectionReason('Get-Content a | Out-File out.txt', config)).toBeDefined();
});

it('asks again about a line for which PowerShell failed', () => {
  // The line stays the same on purpose, unlike in "check": were the failure remembered, the second
  // call would still say false.
  const judge = () => commands.validatePowerShellCommand('Get-Date', config.readOnlyBashPatterns).allowed;
  writeFileSync(join(folder, 'tree.json'), 'out of memory');
  expect(judge()).toBe(false);
  answerWith(pipeline(command(['Get-Date'])));
  expect(judge()).toBe(true);
});

it('refuses what PowerShell cannot read', () => {
  const parseErrors = [{ Message: 'Missing "}"' }, { Message: 'Oops' }];
  // "success" stays true, so the parse errors alone cause the refusal, and their messages arrive
  // joined by "; ".
  writeFileSync(join(folder, 'tree.json'), JSON.stringify({ success: true, ast: node('ScriptBlockAst'), parseErrors }));
  expect(commands.validatePowerShellCommand('broken', config.readOnlyBashPatterns)).toEqual({
    allowed: false,
    reason: { type: 'parse_error', error: 'Missing "}"; Oops' },
  });
});
