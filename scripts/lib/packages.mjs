// Plain JavaScript for any Node from 18 on: this runs before the project's own Node is installed.
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = join(dirname(fileURLToPath(import.meta.url)), '..', '..');
const stamp = join(root, 'node_modules', '.velto-installed');
const windows = process.platform === 'win32';

const nodeBelow = (folder) => join(folder, 'node_modules', 'node', 'bin', windows ? 'node.exe' : 'node');

/**
 * The Node that comes with the project; sources need it, since it runs TypeScript as it is. npm has no build of it for
 * every processor: there the machine's own does, where it is new enough.
 */
export const projectNode = () => (existsSync(nodeBelow(root)) ? nodeBelow(root) : process.execPath);

const isNewEnough = Number(process.versions.node.split('.')[0]) >= 24;
const hasNode = () => isNewEnough || existsSync(nodeBelow(root));

/** Installs the packages when the lock file changed since the last time. */
export function ensurePackages() {
  const lock = readFileSync(join(root, 'package-lock.json'));
  const wanted = createHash('sha256').update(lock).digest('hex');
  if (hasNode() && existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  const fresh = !existsSync(join(root, 'node_modules'));
  console.log(fresh ? 'Installing packages (once, a minute or two)…' : 'Updating packages…');
  // Without --no-save another npm version would rewrite the lock file, and every start would install again.
  const words = fresh ? ['ci'] : ['install', '--no-save'];
  const npm = findNpm() ?? fetchNpm(JSON.parse(lock).packages['node_modules/node'].version);
  if (!npm([...words, ...quiet])) fail('The packages could not be installed; npm says why above.');
  if (!hasNode()) fail(`npm installed no Node for this machine. Allow install scripts, or install ${NEEDED} yourself.`);
  // Copies of the project may share their files by hard links, and would each take the other's stamp for theirs.
  rmSync(stamp, { force: true });
  writeFileSync(stamp, wanted);
}

const NEEDED = 'Node 24 or newer';
const quiet = ['--no-audit', '--no-fund', '--loglevel=error'];

/** The npm that started us; undefined when it or this Node is too old: npm then leaves native parts out, unasked. */
function findNpm() {
  const version = Number(/npm\/(\d+)/.exec(process.env.npm_config_user_agent ?? '')?.[1] ?? 0);
  const script = process.env.npm_execpath;
  if (version < 11 || !isNewEnough || !script) return undefined;
  return (words) => runNpm(process.execPath, script, words);
}

/** Brings a current npm into a folder of its own, and a current Node where there is none, with whatever npm there is. */
function fetchNpm(nodeVersion) {
  const folder = join(root, '.cache', 'npm');
  const node = isNewEnough ? process.execPath : nodeBelow(folder);
  const script = join(folder, 'node_modules', 'npm', 'bin', 'npm-cli.js');
  if (!existsSync(node) || !existsSync(script)) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'package.json'), '{ "private": true, "allowScripts": { "node": true } }');
    const packages = isNewEnough ? ['npm@11'] : [`node@${nodeVersion}`, 'npm@11'];
    // Not the folder's whole path: Windows needs a shell for npm, which would break it at a blank.
    const words = ['install', '--prefix', '.', ...packages, ...quiet];
    const result = spawnSync(windows ? 'npm.cmd' : 'npm', words, { cwd: folder, stdio: 'inherit', shell: windows });
    if (result.status !== 0) fail(`npm could not fetch ${NEEDED}; it says why above. Or install it yourself.`);
  }
  return (words) => runNpm(node, script, words);
}

function runNpm(node, script, words) {
  // Install scripts call "node", which has to be the same one.
  const env = { ...process.env, PATH: [dirname(node), process.env.PATH].join(delimiter) };
  return spawnSync(node, [script, ...words], { cwd: root, stdio: 'inherit', env }).status === 0;
}

export function fail(message) {
  console.error(message);
  process.exit(1);
}

/** The environment in which the project's own Node and tools come first. */
export function projectEnv(more = {}) {
  const path = [dirname(projectNode()), join(root, 'node_modules', '.bin'), process.env.PATH].join(delimiter);
  return { ...process.env, PATH: path, ...more };
}

/**
 * Where this is the project's Node already, the application starts sooner in this very process: gives it the place and
 * the environment of one that `runNode` starts. False elsewhere.
 */
export function becomeProjectNode(more = {}) {
  if (process.execPath !== projectNode()) return false;
  process.chdir(root);
  Object.assign(process.env, projectEnv(more));
  if (process.env.npm_lifecycle_event) whenParentEnds(() => process.emit('SIGTERM') || process.exit());
  return true;
}

/** Runs a file under the project's Node and ends as it ended. */
export function runNode(file, words = [], more = {}) {
  const child = spawn(projectNode(), [join(root, file), ...words], {
    cwd: root,
    stdio: 'inherit',
    env: projectEnv(more),
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    // Windows tells both programs itself, and knows no signals: there "kill" would end the other before it has saved.
    process.on(signal, () => windows || child.kill(signal));
  }
  child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
  if (process.env.npm_lifecycle_event) whenParentEnds(() => child.kill('SIGTERM'));
}

/** Who ends npm ends only the shell between it and us, and the program would go on unseen. */
function whenParentEnds(act) {
  const parent = process.ppid;
  const timer = setInterval(() => {
    if (process.ppid === parent) return;
    clearInterval(timer);
    act();
  }, 500).unref();
}
