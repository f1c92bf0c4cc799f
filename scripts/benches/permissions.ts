/*
 * Times the check that runs before a shell command, in two permission modes, with ordinary
 * commands, a long one and lines built to be slow. The shipped rules plus some costly expressions
 * are written to the temporary workspace first, and the check receives that folder as its
 * workspace root. Only the time is kept: what the check decides is not looked at. For the hostile
 * lines each mode reports just the slowest median and its name.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';

const SHIPPED_RULES = join(import.meta.dirname, '../../apps/desktop/resources/permissions/default.json');
const ROUNDS = 200;
const ATTACK_ROUNDS = 5;

/**
 * Enough copies are made to reach the length, then the surplus is cut off. For `{a,` and 20,000
 * that is 6,667 copies, or 20,001 characters, less one.
 */
const repeat = (text: string, length = 2000) => text.repeat(Math.ceil(length / text.length)).slice(0, length);

/** A user's expressions that try every way through a text. */
const HOSTILE_PATTERNS = ['^(a+)+$', '^(a|a)*$', '^(?=(a+)+$)a'];

/** Lines that are meant to keep a parser or a careless expression busy. */
const ATTACKS: Readonly<Record<string, string>> = {
  'nested brackets': `ls ${repeat('{a,', 20_000)}`,
  'nested subshells': repeat('(', 20_000),
  'open quotes': `rg ${repeat(`'a' "`, 20_000)}`,
  'many commands': repeat('ls;', 20_000),
  'many words': `sort ${repeat('-k1 ', 100_000)}-o x`,
  'almost a sed script': `sed '${repeat('s/a/b/;', 20_000)}w x'`,
  'almost an awk program': `awk '${repeat('||', 20_000)}>'`,
  'almost PowerShell': repeat('@(', 100_000),
  'almost an installer': `installer -pkg ${repeat(' ', 100_000)}`,
  'redirections in quotes': `"${repeat('> ', 100_000)}`,
  'made for the own pattern': `${repeat('a', 2000)}!`,
};

/** What one decision about a shell command costs in Explore and in Ask mode. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    // All in the workspace's own file, since another bench may have fixed the configuration folder already.
    const rules = JSON.parse(readFileSync(SHIPPED_RULES, 'utf8')) as { allowedBashPatterns: unknown[] };
    const allowedBashPatterns = [...rules.allowedBashPatterns, ...HOSTILE_PATTERNS];
    // The list of denied expressions given here replaces one from the shipped rules, while the
    // allowed ones above are added to theirs. A line of many `a` and a final `!` matches none of
    // the added expressions, so a backtracking engine tries every way of splitting it before it
    // gives up.
    const file = { ...rules, allowedBashPatterns, deniedBashPatterns: ['(a*)*b$'] };
    writeFileSync(join(home.path, 'permissions.json'), JSON.stringify(file));
    return await measure(home.path);
  } finally {
    home.dispose();
  }
}

async function measure(workspace: string): Promise<string[]> {
  // Loaded only now, so that it finds the temporary home.
  const { setPermissionMode } = await import('@velto/shared/permissions/mode-manager');
  const { PermissionManager } = await import('@velto/shared/permissions/permission-manager');
  const { runPreToolUseChecks } = await import('@velto/shared/agent/pre-tool-use');
  const permissionManager = new PermissionManager({ workspaceId: 'bench', sessionId: 'bench' });
  // The mode is asked for at each call, so one manager serves both rounds of the loop below. Its
  // session id has to be the one that `setPermissionMode` is given.
  const decide = (command: string) =>
    runPreToolUseChecks({
      toolName: 'Bash',
      input: { command },
      sessionId: 'bench',
      permissionMode: permissionManager.getPermissionMode(),
      workspaceRootPath: workspace,
      workspaceId: 'bench',
      plansFolderPath: join(workspace, 'plans'),
      activeSourceSlugs: [],
      allSourceSlugs: [],
      hasSourceActivation: false,
      permissionManager,
    });
  const lines: string[] = [];
  for (const mode of ['safe', 'ask'] as const) {
    setPermissionMode('bench', mode);
    const time = (command: string, rounds = ROUNDS) => timesOf(() => decide(command), rounds);
    // The index fits only the default number of rounds: with 200 ascending times it is 100.
    const median = (command: string) => time(command)[ROUNDS / 2]!.toFixed(2);
    const long = `rg -n "${repeat('needle ', 1970)}" src | sort | head`;
    lines.push(`${mode}: plain command ${median('git status')} ms, refused one ${median('rm -rf build')} ms`);
    lines.push(`${mode}: line of ${long.length} characters ${median(long)} ms`);
    // These lines get five rounds instead of 200, as a single one may be slow. Index 2 is then the
    // exact middle.
    const worst = Object.entries(ATTACKS).map(([name, line]) => ({
      name,
      ms: time(line, ATTACK_ROUNDS)[ATTACK_ROUNDS >> 1]!,
    }));
    worst.sort((a, b) => b.ms - a.ms);
    lines.push(`${mode}: worst hostile line ${worst[0]!.ms.toFixed(0)} ms (${worst[0]!.name})`);
  }
  return lines;
}

/** Ascending. */
function timesOf(work: () => unknown, rounds: number): number[] {
  return Array.from({ length: rounds }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  }).toSorted((a, b) => a - b);
}
