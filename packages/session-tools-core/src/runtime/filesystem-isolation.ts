import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { canRun, notIsolated, type IsolationResult } from './isolation.ts';
import { buildCallFilter } from './call-filter.ts';
import {
  findGuardedPlaces,
  findSignIns,
  getKeyFolder,
  getSettingsFolder,
  KEY_STORE,
  namesIn,
  SIGN_INS,
} from './guarded-files.ts';
import { isWithin, realpathIfExists } from './path-security.ts';
import type { CommandLine } from './run-child.ts';

interface FilesystemIsolationOptions {
  includeNetworkDeny?: boolean;
  /** The only folders that take writes; the whole session folder when left out. */
  writable?: string[];
  /** Places inside the writable folders that take none. */
  readOnly?: string[];
}

const escapeSandboxPath = (path: string) => `"${realpathIfExists(path).replace(/["\\]/g, '\\$&')}"`;

/** Also those that don't exist yet. Other signs than letters are left to the system to match. */
function denyGuardedFiles(): string[] {
  const [keys, settings] = [getKeyFolder(), getSettingsFolder()].map((path) =>
    realpathIfExists(path).replace(/[^\w/-]+/g, '.+'),
  );
  const signIns = SIGN_INS.map((path) => `${settings}/${path.replace('*', '[^/]+')}(/|$)`);
  return [
    ...[`${keys}/credentials[.]enc`, `${keys}/[^/]*[.]tmp$`, ...signIns].map((pattern) => `(regex #"^${pattern}")`),
    ...findGuardedPlaces().map((path) => `(subpath ${escapeSandboxPath(path)})`),
  ].map((files) => `(deny file-read* ${files})`);
}

export function buildDarwinSandboxProfile(sessionDir: string, options: FilesystemIsolationOptions = {}): string {
  const { includeNetworkDeny, writable, readOnly = [] } = options;
  return [
    '(version 1) (deny default) (allow process*) (allow sysctl-read) (allow file-read*) (deny file-write*)',
    ...(writable ?? [sessionDir]).map((path) => `(allow file-write* (subpath ${escapeSandboxPath(path)}))`),
    ...(writable ?? []).map((path) => `(deny file-write-unlink (literal ${escapeSandboxPath(path)}))`),
    ...readOnly.map((path) => `(deny file-write* (subpath ${escapeSandboxPath(path)}))`),
    ...denyGuardedFiles(),
    '(deny file-write-create (vnode-type SYMLINK))',
    // Git doesn't start without the first; the others are the names of users and of the system's temporary folder.
    '(allow file-write-data (literal "/dev/null")) (allow signal (target same-sandbox))',
    '(allow mach-lookup (global-name "com.apple.system.opendirectoryd.libinfo") (global-name "com.apple.bsd.dirhelper"))',
    ...(includeNetworkDeny ? ['(deny network*)'] : []),
  ].join(' ');
}

export type Wrapper = Pick<IsolationResult, 'backend' | 'args' | 'descriptorInput'>;
type MakeWrapper = (sessionDir: string, options: FilesystemIsolationOptions) => Wrapper | undefined;

const sandboxExec: MakeWrapper = (sessionDir, options) => {
  const profile = buildDarwinSandboxProfile('/', { writable: [], includeNetworkDeny: true });
  if (!canRun('sandbox-exec', ['-p', profile, '/bin/sh', '-c', ': <> /dev/null'])) return undefined;
  return { backend: 'sandbox-exec', args: ['-p', buildDarwinSandboxProfile(sessionDir, options)] };
};

const bind = (flag: string, paths: string[]) => paths.map(realpathIfExists).flatMap((path) => [flag, path, path]);

/**
 * A cover on a file alone would come off when the file is written anew, so its folder gets one, and the rest back. What
 * is hidden so need not exist yet.
 */
function hideIn(folder: string, isHidden: (name: string) => boolean, bindTry = '--ro-bind-try', inside: string[] = []) {
  if (!existsSync(folder)) return [];
  const others = namesIn(folder).filter((name) => !isHidden(name));
  const giveBack = (path: string) => {
    const real = realpathIfExists(path);
    return real === path ? [bindTry, path, path] : ['--symlink', real, path];
  };
  const rest = others.flatMap((name) => giveBack(join(folder, name)));
  return ['--tmpfs', folder, ...rest, ...inside, '--remount-ro', folder];
}

const isKeyStore = (name: string) => KEY_STORE.test(name);

const bubblewrap: MakeWrapper = (sessionDir, { includeNetworkDeny, writable = [sessionDir], readOnly = [] }) => {
  const walls = [
    // With process ids of its own, everything inside ends with the wrapper. Without a terminal it can't type there.
    ['--die-with-parent', '--new-session', '--unshare-pid', '--unshare-ipc'],
    includeNetworkDeny ? ['--unshare-net'] : [],
    // Root could otherwise mount the file system writable again.
    ['--cap-drop', 'ALL'],
    // In a writable /proc root could name the program that the kernel starts when another one crashes.
    ['--ro-bind', '/', '/', '--proc', '/proc', '--remount-ro', '/proc', '--dev', '/dev'],
    hideIn(realpathIfExists(getKeyFolder()), isKeyStore),
    ...findSignIns().map((path) => ['--tmpfs', path]),
  ].flat();
  if (!canRun('bwrap', [...walls, '--', 'true'])) return undefined;
  const descriptorInput = buildCallFilter(includeNetworkDeny ? 'all' : 'local');
  const filter = descriptorInput ? ['--seccomp', '3'] : [];
  const args = [...walls, ...bind('--bind', writable), ...bind('--ro-bind', readOnly), ...filter, '--'];
  return { backend: 'bwrap', args, descriptorInput };
};

/** No firejail: it hides the home folder, but leaves writable what lies elsewhere, and the session's own transcript. */
const WRAPPERS: Partial<Record<NodeJS.Platform, MakeWrapper[]>> = {
  darwin: [sandboxExec],
  linux: [bubblewrap],
};

/** What has to stand before a command line. */
export function findWrapper(sessionDir: string, options: FilesystemIsolationOptions): Wrapper | undefined {
  for (const make of WRAPPERS[process.platform] ?? []) {
    const wrapper = make(sessionDir, options);
    if (wrapper) return wrapper;
  }
  return undefined;
}

/** Wraps a command line so that its program can write only in the session folder. */
export function applyFilesystemIsolation(
  command: string,
  args: string[],
  sessionDir: string,
  options: FilesystemIsolationOptions = {},
): IsolationResult {
  const wrapper = findWrapper(sessionDir, options);
  if (!wrapper) return notIsolated(command, args);
  return { ...wrapper, status: 'enforced', command: wrapper.backend, args: [...wrapper.args, command, ...args] };
}

/** Whether a script can be kept from the user's files and from the network on this machine. */
export const canIsolateScripts = (): boolean =>
  applyFilesystemIsolation('true', [], '.', { includeNetworkDeny: true }).status === 'enforced';

/**
 * With all rights, root could take the covers off, or go round them by way of another program's root folder. Other users
 * get no rights in there, and are kept from programs outside by being in a user namespace of their own.
 */
const LESS_RIGHTS =
  process.getuid?.() === 0
    ? ['CAP_SYS_ADMIN', 'CAP_SYS_PTRACE', 'CAP_DAC_READ_SEARCH'].flatMap((right) => ['--cap-drop', right])
    : [];

function hideForGood(): string[] {
  const [keys, settings] = [getKeyFolder(), getSettingsFolder()].map(realpathIfExists) as [string, string];
  const workspaces = join(settings, 'workspaces');
  const messaging = namesIn(workspaces).map((name) => join(realpathIfExists(join(workspaces, name)), 'messaging'));
  const signIns = [
    ...hideIn(workspaces, () => false, '--bind-try'),
    ...messaging.flatMap((folder) => ['--tmpfs', folder]),
  ];
  const isSignIn = (name: string) => name === 'browser' || name === 'workspaces';
  const elsewhere = findSignIns().filter((path) => !isWithin(settings, path));
  return [
    ...(keys === settings ? [] : hideIn(keys, isKeyStore, '--bind-try')),
    ...hideIn(settings, (name) => isSignIn(name) || isKeyStore(name), '--bind-try', signIns),
    ...elsewhere.flatMap((path) => ['--tmpfs', path]),
  ];
}

const isProgram = (path: string) => attempt(() => (accessSync(path, constants.X_OK), true), false);
const isInstalled = (command: string, folders = '') =>
  (command.includes('/') ? [command] : folders.split(delimiter).map((folder) => join(folder, command))).some(isProgram);

/**
 * Wraps a command line so that its program finds no keys and sign-ins of the user's, also none that are made later. It
 * may do anything else. Undefined where nothing on this machine can do that, and for a program that isn't there: why it
 * can't be started is told only by an attempt to start it alone.
 */
export function withoutGuardedFiles({ command, args }: CommandLine, path = process.env.PATH): CommandLine | undefined {
  if (!isInstalled(command, path)) return undefined;
  if (process.platform === 'darwin') {
    const profile = `(version 1) (allow default) ${denyGuardedFiles().join(' ')}`;
    if (!canRun('sandbox-exec', ['-p', profile, 'true'])) return undefined;
    return { command: 'sandbox-exec', args: ['-p', profile, command, ...args] };
  }
  const walls = ['--dev-bind', '/', '/', ...LESS_RIGHTS];
  if (process.platform !== 'linux' || !canRun('bwrap', [...walls, '--', 'true'])) return undefined;
  return { command: 'bwrap', args: [...walls, ...hideForGood(), '--', command, ...args] };
}
