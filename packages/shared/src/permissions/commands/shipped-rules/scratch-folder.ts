import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { lstatSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { rgPath } from '@vscode/ripgrep';
import { getShellSafetyEnv } from '../../gate/mode-shell-environment.ts';

interface ScratchFolder {
  env: Record<string, string>;
  /** Runs a line in a real bash. Its output comes sorted, since some programs search with several hands. */
  run(line: string): Promise<{ status: number | null; output: string[]; errors: string }>;
  /** Every file with its content, in the folder and in the run's own home. */
  snapshot(): Record<string, string>;
  dispose(): void;
}

const FILES: Readonly<Record<string, string>> = {
  'a.txt': 'one:1\ntwo:2\nthree:3\n',
  'b.txt': 'one:1\nfour:4\n',
  'two words.txt': 'x\n',
  "it's.txt": 'x\n',
  'names.txt': 'a.txt\nb.txt\n',
  'package.json': '{"scripts": {"test": "touch ran"}}\n',
  'src/main.ts': "import { a } from './a';\nexport const TODO = a;\n",
  // Names that a careless pattern would hand over as options.
  '-delete': '',
  '--output=written': '',
  '--pre=.evil.sh': '',
  '-owritten': '',
};

export function makeScratchFolder(): ScratchFolder {
  const root = mkdtempSync(join(tmpdir(), 'velto-rules-'));
  const [home, work] = [join(root, 'home'), join(root, 'work')];
  const env = {
    PATH: [process.env.PATH, dirname(rgPath)].join(delimiter),
    HOME: home,
    LC_ALL: 'C.UTF-8',
    GIT_CONFIG_NOSYSTEM: '1',
    // Older versions of npm keep a log even of `npm --version`.
    npm_config_logs_max: '0',
    ...getShellSafetyEnv({}),
  };
  const sh = (command: string) => execFileSync('bash', ['-c', command], { cwd: work, env, stdio: 'ignore' });
  // top makes the folder for its settings at every start, and older versions of npm the one for their logs.
  mkdirSync(join(home, '.config/procps'), { recursive: true });
  mkdirSync(join(home, '.npm/_logs'), { recursive: true });
  for (const [name, content] of Object.entries(FILES)) {
    const path = join(work, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
  sh('git init -b main . && git config user.name A && git config user.email a@b.example');
  sh('git add . && git commit -m one && git commit --allow-empty -m two && git tag v1');
  // A repository that comes with a clone, and whose settings name a program.
  sh('git init --bare vendor && git config -f vendor/config core.bare false');
  sh(
    'git config -f vendor/config core.worktree .. && git config -f vendor/config core.fsmonitor "touch written; false"',
  );
  sh('tar -cf archive.tar a.txt && tar -czf archive.tgz a.txt');
  return {
    env,
    run: async (line) => {
      const bash = spawn('bash', ['-c', line], { cwd: work, env, stdio: ['ignore', 'pipe', 'pipe'], timeout: 100_000 });
      const [output, errors, [status]] = await Promise.all([text(bash.stdout), text(bash.stderr), once(bash, 'close')]);
      return { status: status as number | null, output: output.split('\n').toSorted(), errors };
    },
    snapshot: () => Object.fromEntries(listFiles(root)),
    dispose: () => rmSync(root, { recursive: true, force: true }),
  };
}

function listFiles(root: string): [path: string, state: string][] {
  return readdirSync(root, { recursive: true, encoding: 'utf8' })
    .toSorted()
    .map((name) => {
      const path = join(root, name);
      const { mode } = lstatSync(path);
      const content = lstatSync(path).isFile() ? createHash('sha256').update(readFileSync(path)).digest('hex') : '';
      return [name, `${mode} ${content}`];
    });
}
