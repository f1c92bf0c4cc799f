/*
 * Writes a configuration with 200 workspaces to a temporary home and times four ways of reading it
 * through the shared modules. Each is set beside a baseline that only reads and parses: the main
 * file for the first three, all 201 files for the list of workspaces. The home must be entered and
 * the files written before those modules are imported.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';

const WORKSPACES = 200;
const ROUNDS = 50;

/** What it costs to read the configuration, against a plain read and parse of the same files. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    const files = writeConfiguration(home.configDir);
    // Loaded only now, since the configuration folder is fixed at the first import.
    const { CONFIG_FILE } = await import('@velto/shared/config/paths');
    // If the paths were imported earlier, they point to another folder, and the figures would
    // describe files other than the ones written here.
    if (CONFIG_FILE !== files[0]) throw new Error('The configuration was loaded before this bench');
    const { getSpellCheck } = await import('@velto/shared/config/settings');
    const { loadStoredConfig } = await import('@velto/shared/config/storage');
    const { getWorkspaceByNameOrId, getWorkspaces } = await import('@velto/shared/config/workspaces');

    const readOne = () => parse(files[0]!);
    const readAll = () => files.forEach(parse);
    return [
      compare('load config.json', loadStoredConfig, readOne),
      compare('one setting', getSpellCheck, readOne),
      compare('one workspace by id', () => getWorkspaceByNameOrId(`ws_${WORKSPACES - 1}`), readOne),
      compare('list of workspaces with names and icons', getWorkspaces, readAll),
    ];
  } finally {
    home.dispose();
  }
}

const parse = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'));

/**
 * The main file comes first in the result and the workspaces' own files follow; the check of
 * `CONFIG_FILE` and the single-file baseline rely on that.
 */
function writeConfiguration(configDir: string): string[] {
  const now = Date.now();
  const workspaces = Array.from({ length: WORKSPACES }, (_, index) => {
    const rootPath = join(configDir, 'workspaces', `workspace-${index}`);
    return { id: `ws_${index}`, name: `Workspace ${index}`, slug: `workspace-${index}`, rootPath, createdAt: now };
  });
  // The root path is taken out here, so it stands in the main file but not in the workspace's own.
  const folderConfigs = workspaces.map(({ rootPath, ...entry }) => {
    const path = join(rootPath, 'config.json');
    const defaults = {
      permissionMode: 'ask',
      cyclablePermissionModes: ['safe', 'ask'],
      enabledSourceSlugs: ['a', 'b'],
    };
    mkdirSync(rootPath, { recursive: true });
    writeFileSync(path, JSON.stringify({ ...entry, defaults, updatedAt: now }, null, 2));
    return path;
  });
  const path = join(configDir, 'config.json');
  writeFileSync(path, JSON.stringify({ workspaces, activeWorkspaceId: 'ws_0', spellCheck: true }, null, 2));
  return [path, ...folderConfigs];
}

function compare(name: string, work: () => unknown, baseline: () => unknown): string {
  const [ours, plain] = [median(work), median(baseline)];
  return `${name}: ${ours.toFixed(2)} ms, ${(ours / plain).toFixed(1)} times a plain read and parse (${plain.toFixed(2)} ms)`;
}

function median(work: () => unknown): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now();
    work();
    return performance.now() - start;
  });
  // Of 50 ascending times this is index 25, the upper of the two middle ones. An odd number of
  // rounds would make the index a fraction and the result undefined.
  return times.toSorted((a, b) => a - b)[ROUNDS / 2]!;
}
