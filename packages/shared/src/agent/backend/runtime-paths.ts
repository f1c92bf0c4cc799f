/*
 * Finds the programs that agent backends start or load by testing known relative paths on disk,
 * first in the application's folder and then, under conditions that differ per program, in its
 * ancestors. `resolveBackendRuntimePaths` gathers the results in one record, where a missing
 * program is undefined rather than an error. `applyAnthropicRuntimeBootstrap` takes that record
 * afterwards and sets the Claude path, or throws. Ripgrep is looked up on its own, outside the
 * record. Nothing is cached, so a repeated call sees the disk as it is then.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { engineError } from '../../i18n/say.ts';
import { SUBPROCESSES, type SubprocessName } from '../../subprocesses.ts';
import { setPathToClaudeCodeExecutable } from '../claude/options.ts';

/** Where the hosting process keeps its files. */
export interface BackendHostRuntimeContext {
  appRootPath: string;
  resourcesPath?: string;
  isPackaged: boolean;
  /** These two replace what would be found. */
  nodeRuntimePath?: string;
  interceptorBundlePath?: string;
}

/** The programs that backends start or load; absent where nothing was found. */
export interface BackendRuntimePaths {
  claudeCliPath?: string;
  interceptorBundlePath?: string;
  bridgeServerPath?: string;
  piServerPath?: string;
  bundledRuntimePath?: string;
  nodeRuntimePath: string;
}

const DEPENDENCIES = 'node_modules';
/**
 * Counts ancestors, not folders: with the starting folder, up to eleven are searched.
 */
const WALK_LEVELS = 10;
const isWindows = process.platform === 'win32';
const executable = (name: string) => (isWindows ? `${name}.exe` : name);

export const nativeBinaryName = (): string => executable('claude');

const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'darwin', win32: 'win32', linux: 'linux' };

export function platformBinaryPkg(): string | undefined {
  const system = PLATFORM_NAMES[process.platform];
  // A Mac with an arm64 processor gives "claude-agent-sdk-darwin-arm64". Every architecture but
  // arm64 is named x64, and a system outside the table gives undefined.
  return system && `claude-agent-sdk-${system}-${process.arch === 'arm64' ? 'arm64' : 'x64'}`;
}

/**
 * The order of the list is the order of preference. Undefined entries are skipped, so callers can
 * pass optional paths as they are.
 */
export const firstExistingPath = (paths: (string | undefined)[]): string | undefined =>
  paths.find((path) => path !== undefined && existsSync(path));

/** The folder and its nearest ancestors, the folder first. */
function* upwards(base: string, levels: number): Generator<string> {
  let folder = resolve(base);
  for (let level = 0; level <= levels; level++) {
    yield folder;
    const parent = dirname(folder);
    // The parent of a root is the root itself; without this stop it would be yielded again for
    // each level left.
    if (parent === folder) return;
    folder = parent;
  }
}

/**
 * The nearest folder wins. From "/a/b" with one level, "/a/b/x" is tried before "/a/x"; with zero
 * levels only "/a/b/x" is.
 */
export const resolveUpwards = (base: string, relativePath: string, levels = 4): string | undefined =>
  firstExistingPath([...upwards(base, levels)].map((folder) => join(folder, relativePath)));

const scoped = (name: string) => join(DEPENDENCIES, '@anthropic-ai', name, nativeBinaryName());

export function resolveClaudeBinaryPath({ appRootPath, isPackaged }: BackendHostRuntimeContext): string | undefined {
  const names = ['claude-agent-sdk-binary', platformBinaryPkg()].filter((name) => name !== undefined).map(scoped);
  // An installed application runs only what lies in its own folder, unless a developer says otherwise.
  const levels = isPackaged && !process.env['VELTO_DEV_RUNTIME'] ? 0 : WALK_LEVELS;
  // The name counts before the distance: the first package found ten levels up is preferred to the
  // platform's package in the application's own folder.
  return names.map((name) => resolveUpwards(appRootPath, name, levels)).find(Boolean);
}

export function resolveInterceptorBundlePath(host: BackendHostRuntimeContext): string | undefined {
  // A given path that doesn't exist is passed over, and the search goes on as if none had been
  // given.
  if (host.interceptorBundlePath && existsSync(host.interceptorBundlePath)) return host.interceptorBundlePath;
  const source = join('packages', 'shared', 'src', 'interceptor', 'preload.js');
  return resolveUpwards(host.appRootPath, source, host.isPackaged ? 0 : WALK_LEVELS);
}

export function resolveServerPath({ appRootPath, isPackaged }: BackendHostRuntimeContext, name: SubprocessName) {
  return resolveUpwards(appRootPath, SUBPROCESSES[name], isPackaged ? 0 : WALK_LEVELS);
}

/** A script runtime of ours: the machine's own may be too old for the servers that it is to run. */
export function resolveBundledRuntimePath(host: BackendHostRuntimeContext): string | undefined {
  const shipped = join(host.appRootPath, 'vendor', 'node', executable('node'));
  if (existsSync(shipped)) return shipped;
  // Undefined makes `resolveBackendRuntimePaths` fall back to the executable of the current
  // process.
  if (host.isPackaged) return undefined;
  return resolveUpwards(host.appRootPath, join(DEPENDENCIES, 'node', 'bin', executable('node')), WALK_LEVELS);
}

function findOnPath(command: string): string | undefined {
  try {
    const output = execFileSync(isWindows ? 'where' : 'which', [command], { encoding: 'utf8', stdio: 'pipe' });
    // Several matches come one per line, and the first is taken. Trimming also removes the
    // carriage return that Windows leaves before each line break.
    return firstExistingPath([output.split('\n')[0]?.trim() || undefined]);
  } catch {
    // Both commands exit with an error when they find nothing, which makes `execFileSync` throw;
    // here that means "not found".
    return undefined;
  }
}

export function resolveRipgrepPath({ appRootPath, isPackaged }: BackendHostRuntimeContext): string | undefined {
  const platformPackage = `ripgrep-${process.platform}-${process.arch}`;
  for (const name of ['ripgrep', platformPackage]) {
    const relative = join(DEPENDENCIES, '@vscode', name, 'bin', executable('rg'));
    // Packaged or not, this search climbs the ancestors, and then tries the process's current
    // folder. Both places are tried for one package name before the next name has its turn.
    const found = resolveUpwards(appRootPath, relative, WALK_LEVELS) ?? firstExistingPath([resolve(relative)]);
    if (found) return found;
  }
  return isPackaged ? undefined : findOnPath('rg');
}

export function resolveBackendRuntimePaths(host: BackendHostRuntimeContext): BackendRuntimePaths {
  // A runtime named by the host is taken without a look at the disk, and it fills both runtime
  // fields of the result.
  const bundledRuntimePath = host.nodeRuntimePath ?? resolveBundledRuntimePath(host);
  return {
    claudeCliPath: resolveClaudeBinaryPath(host),
    interceptorBundlePath: resolveInterceptorBundlePath(host),
    bridgeServerPath: resolveServerPath(host, 'bridge-mcp-server'),
    piServerPath: resolveServerPath(host, 'pi-agent-server'),
    bundledRuntimePath,
    nodeRuntimePath: bundledRuntimePath ?? process.execPath,
  };
}

export function applyAnthropicRuntimeBootstrap(
  _host: BackendHostRuntimeContext,
  { claudeCliPath }: BackendRuntimePaths,
  { strict = true } = {},
): void {
  if (claudeCliPath) setPathToClaudeCodeExecutable(claudeCliPath);
  else if (strict) {
    // Callers that can do without Claude pass `strict: false`; then a missing path changes
    // nothing.
    throw engineError('engine.connection.agentMissing');
  }
}
