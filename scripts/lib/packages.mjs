// Plain JavaScript for any Node from 18 on: this runs before the project's own Node is installed.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..', '..');
const stamp = join(root, 'node_modules', '.velto-installed');
const windows = process.platform === 'win32';

/** The Node that comes with the project; sources need it, since it runs TypeScript as it is. */
export const projectNode = join(root, 'node_modules', 'node', 'bin', windows ? 'node.exe' : 'node');

/** Installs the packages when the lock file changed since the last time. */
export function ensurePackages() {
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  if (existsSync(projectNode) && existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  const fresh = !existsSync(join(root, 'node_modules'));
  console.log(fresh ? 'Installing packages (once, a minute or two)…' : 'Updating packages…');
  // Without --no-save another npm version would rewrite the lock file, and every start would install again.
  const words = fresh ? ['ci'] : ['install', '--no-save'];
  const result = npm([...words, '--no-audit', '--no-fund', '--loglevel=error']);
  if (result.status !== 0) fail('The packages could not be installed; npm says why above.');
  if (!existsSync(projectNode)) fail('npm installed no Node for this machine. Check that install scripts are allowed.');
  writeFileSync(stamp, wanted);
}

function npm(words) {
  const options = { cwd: root, stdio: 'inherit' };
  const script = process.env.npm_execpath;
  if (script?.endsWith('.js')) return spawnSync(process.execPath, [script, ...words], options);
  return spawnSync(windows ? 'npm.cmd' : 'npm', words, { ...options, shell: windows });
}

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** The environment in which the project's own Node and tools come first. */
export function projectEnv(more = {}) {
  const path = [dirname(projectNode), join(root, 'node_modules', '.bin'), process.env.PATH].join(windows ? ';' : ':');
  return { ...process.env, PATH: path, ...more };
}

/** Runs a file under the project's Node and ends as it ended. */
export function runNode(file, words = [], more = {}) {
  const child = spawn(projectNode, [join(root, file), ...words], {
    cwd: root,
    stdio: 'inherit',
    env: projectEnv(more),
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
  child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
}
