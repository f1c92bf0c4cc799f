import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';

const SHIPPED_RULES = join(import.meta.dirname, '../../apps/desktop/resources/permissions/default.json');
const ROUNDS = 200;
const ATTACK_ROUNDS = 5;

const repeat = (text: string, length = 2000) => text.repeat(Math.ceil(length / text.length)).slice(0, length);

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
    const workspace = join(home.configDir, 'workspace');
    mkdirSync(workspace, { recursive: true });
    mkdirSync(join(home.configDir, 'permissions'), { recursive: true });
    copyFileSync(SHIPPED_RULES, join(home.configDir, 'permissions', 'default.json'));
    // A user's expressions that backtrack without end.
    const patterns = ['^(a+)+$', '^(a|a)*$', '^(?=(a+)+$)a'];
    const own = {
      allowedBashPatterns: patterns,
      deniedBashPatterns: ['(a*)*b$'],
      allowedWritePaths: ['**a**a**a**a**b'],
    };
    writeFileSync(join(workspace, 'permissions.json'), JSON.stringify(own));
    return await measure(workspace);
  } finally {
    home.dispose();
  }
}

async function measure(workspace: string): Promise<string[]> {
  // Loaded only now, since the configuration folder is fixed at the first import.
  const { setPermissionMode } = await import('@velto/shared/agent/mode-manager');
  const { PermissionManager } = await import('@velto/shared/agent/permission-manager');
  const { runPreToolUseChecks } = await import('@velto/shared/agent/pre-tool-use');
  const permissionManager = new PermissionManager({ workspaceId: 'bench', sessionId: 'bench' });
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
    const median = (command: string) => time(command)[ROUNDS / 2]!.toFixed(2);
    const long = `rg -n "${repeat('needle ', 1970)}" src | sort | head`;
    lines.push(`${mode}: plain command ${median('git status')} ms, refused one ${median('rm -rf build')} ms`);
    lines.push(`${mode}: line of ${long.length} characters ${median(long)} ms`);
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
