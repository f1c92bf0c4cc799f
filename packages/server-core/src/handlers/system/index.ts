import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { promisify } from 'node:util';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { getCombinedReleaseNotes, getLatestReleaseVersion } from '@velto/shared/release-notes/release-notes';
import { requestClientOpenFileDialog } from '../../transport/capabilities.ts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';
import { chooseGitBash, findGitBash } from './git-bash.ts';
import { openFile, openUrl, showInFolder } from './open.ts';

export const CORE_HANDLED_CHANNELS = [
  C.theme.GET_SYSTEM_PREFERENCE,
  C.system.VERSIONS,
  C.system.HOME_DIR,
  C.system.IS_DEBUG_MODE,
  C.debug.LOG,
  C.shell.OPEN_URL,
  C.shell.OPEN_FILE,
  C.shell.SHOW_IN_FOLDER,
  C.releaseNotes.GET,
  C.releaseNotes.GET_LATEST_VERSION,
  C.git.GET_BRANCH,
  C.gitbash.CHECK,
  C.gitbash.BROWSE,
  C.gitbash.SET_PATH,
] as const;

const run = promisify(execFile);

async function readBranch(folder: string): Promise<string | null> {
  try {
    const options = { cwd: folder, timeout: 5_000 };
    const { stdout } = await run('git', ['rev-parse', '--abbrev-ref', 'HEAD'], options);
    return stdout.trim() || null;
  } catch {
    return null;
  }
}

export function registerSystemCoreHandlers(server: RpcServer, deps: HandlerDeps): void {
  const { platform } = deps;
  const { logger } = platform;
  server.handle(C.theme.GET_SYSTEM_PREFERENCE, () => platform.systemDarkMode?.() ?? false);
  server.handle(C.system.VERSIONS, () => {
    const { node, chrome, electron } = process.versions;
    return { node, chrome, electron };
  });
  server.handle(C.system.HOME_DIR, () => homedir());
  server.handle(C.system.IS_DEBUG_MODE, () => !platform.isPackaged);
  server.handle(C.debug.LOG, (_context, ...values: unknown[]) => logger.info('[renderer]', ...values));

  server.handle(C.shell.OPEN_URL, (context, url) => openUrl(server, logger, context, url));
  server.handle(C.shell.OPEN_FILE, (context, path) => openFile(server, deps, context, path));
  server.handle(C.shell.SHOW_IN_FOLDER, (context, path) => showInFolder(server, deps, context, path));

  server.handle(C.releaseNotes.GET, () => getCombinedReleaseNotes());
  server.handle(C.releaseNotes.GET_LATEST_VERSION, () => getLatestReleaseVersion());
  server.handle(C.git.GET_BRANCH, (_context, folder) => readBranch(folder));

  server.handle(C.gitbash.CHECK, () => findGitBash());
  server.handle(C.gitbash.SET_PATH, (_context, path) => chooseGitBash(path));
  server.handle(C.gitbash.BROWSE, async ({ clientId }) => {
    const { canceled, filePaths } = await requestClientOpenFileDialog(server, clientId, {
      title: 'Select bash.exe',
      defaultPath: String.raw`C:\Program Files\Git\bin`,
      properties: ['openFile'],
      filters: [{ name: 'Executable', extensions: ['exe'] }],
    });
    return canceled ? null : (filePaths[0] ?? null);
  });
}
