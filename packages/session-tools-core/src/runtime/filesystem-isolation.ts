import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { canRun, notIsolated, type IsolationResult } from './isolation.ts';
import { realpathIfExists } from './path-security.ts';
import { buildCallFilter } from './call-filter.ts';

interface FilesystemIsolationOptions {
  includeNetworkDeny?: boolean;
  /** The only folders that take writes; the whole session folder when left out. */
  writable?: string[];
  /** Places inside the writable folders that take none. */
  readOnly?: string[];
}

/** The store with its copies, and with what is just being written to it. */
const KEY_STORE = /^credentials\.enc|\.tmp$/;

/**
 * The user's keys, which any program of this machine can decrypt, and the sign-ins of the browser and to WhatsApp. A
 * script that runs unasked could hand them to the model, and whoever told it to would have them.
 */
function secretPlaces(): { keyFolder: string; folders: string[] } {
  const home = join(homedir(), '.velto');
  const settings = process.env.VELTO_CONFIG_DIR || home;
  const workspaces = namesIn(join(settings, 'workspaces'));
  const signIns = ['browser', ...workspaces.map((id) => join('workspaces', id, 'messaging/whatsapp-auth'))];
  return {
    keyFolder: realpathIfExists(home),
    folders: signIns
      .map((name) => join(settings, name))
      .flatMap((path) => (existsSync(path) ? realpathIfExists(path) : [])),
  };
}

/** The secret places that exist, by their real paths. */
export function findSecretPlaces(): string[] {
  const { keyFolder, folders } = secretPlaces();
  const keys = namesIn(keyFolder).filter((name) => KEY_STORE.test(name));
  return [...keys.map((name) => join(keyFolder, name)), ...folders];
}

function namesIn(folder: string): string[] {
  return attempt(() => readdirSync(folder), []);
}

const escapeSandboxPath = (path: string) => `"${realpathIfExists(path).replace(/["\\]/g, '\\$&')}"`;

export function buildDarwinSandboxProfile(sessionDir: string, options: FilesystemIsolationOptions = {}): string {
  const { includeNetworkDeny, writable, readOnly = [] } = options;
  return [
    '(version 1) (deny default) (allow process*) (allow sysctl-read) (allow file-read*) (deny file-write*)',
    ...(writable ?? [sessionDir]).map((path) => `(allow file-write* (subpath ${escapeSandboxPath(path)}))`),
    ...(writable ?? []).map((path) => `(deny file-write-unlink (literal ${escapeSandboxPath(path)}))`),
    ...readOnly.map((path) => `(deny file-write* (subpath ${escapeSandboxPath(path)}))`),
    ...findSecretPlaces().map((path) => `(deny file-read* (subpath ${escapeSandboxPath(path)}))`),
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
 * A cover on the file alone would come off when the server writes it anew, so its folder gets one, and the rest back.
 */
function hideKeys(folder: string): string[] {
  if (!existsSync(folder)) return [];
  const others = namesIn(folder).filter((name) => !KEY_STORE.test(name));
  const giveBack = (path: string) => {
    const real = realpathIfExists(path);
    return real === path ? ['--ro-bind-try', path, path] : ['--symlink', real, path];
  };
  return ['--tmpfs', folder, ...others.flatMap((name) => giveBack(join(folder, name))), '--remount-ro', folder];
}

const bubblewrap: MakeWrapper = (sessionDir, { includeNetworkDeny, writable = [sessionDir], readOnly = [] }) => {
  const { keyFolder, folders } = secretPlaces();
  const walls = [
    // With process ids of its own, everything inside ends with the wrapper. Without a terminal it can't type there.
    ['--die-with-parent', '--new-session', '--unshare-pid', '--unshare-ipc'],
    includeNetworkDeny ? ['--unshare-net'] : [],
    // Root could otherwise mount the file system writable again.
    ['--cap-drop', 'ALL'],
    // In a writable /proc root could name the program that the kernel starts when another one crashes.
    ['--ro-bind', '/', '/', '--proc', '/proc', '--remount-ro', '/proc', '--dev', '/dev'],
    hideKeys(keyFolder),
    ...folders.map((path) => ['--tmpfs', path]),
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
