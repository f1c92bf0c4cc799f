import { compact } from '@velto/shared/utils/compact';
import { spawnSync } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { mainLog } from '../logger/index.ts';

const MARKER = '__ENV_START__';
const TIME_LIMIT_MS = 5000;
const SYSTEM_PATH = '/usr/bin:/bin:/usr/sbin:/sbin';

/**
 * A macOS application that is started from the Dock gets a bare environment. The user's login shell knows where the
 * tools are that agents need.
 */
export function loadShellEnv(): void {
  if (process.platform !== 'darwin') return;
  if (process.env['RENDERER_DEV_SERVER_URL']) {
    return mainLog.info('[shell-env] Skipping in dev mode (already have shell environment)');
  }
  const shell = process.env['SHELL'] || '/bin/zsh';
  mainLog.info(`[shell-env] Loading environment from ${shell}`);
  readEnvironmentOf(shell);
  // The system's own terminal sets it for its shells. Without it they garble every letter beyond ASCII, and some
  // programs refuse to run.
  process.env['LANG'] ||= 'en_US.UTF-8';
}

function readEnvironmentOf(shell: string): void {
  const options = {
    encoding: 'utf8',
    timeout: TIME_LIMIT_MS,
    // An interactive shell passes over the usual signal.
    killSignal: 'SIGKILL',
    // In a session of its own: it would take our terminal and not give it back, and Ctrl+C would never reach us.
    detached: true,
    env: shellEnvironment(shell),
  } as const;
  const { status, stdout, error } = spawnSync(shell, ['-l', '-i', '-c', `echo ${MARKER} && env`], options);
  if (status === 0) {
    const variables = parseShellEnv(stdout);
    for (const [name, value] of variables) process.env[name] = value;
    mainLog.info(`[shell-env] Loaded ${variables.length} environment variables`);
    return mainLog.info(`[shell-env] PATH has ${process.env['PATH']?.split(':').length ?? 0} entries`);
  }
  mainLog.warn('[shell-env] Failed to load shell environment:', error ?? `exit status ${status}`);
  mainLog.warn('[shell-env] Adding common paths as fallback');
  process.env['PATH'] = fallbackPath(process.env['PATH'], homedir());
}

/** No terminal, and nothing that could ask: a profile script must not open a dialog while the application starts. */
function shellEnvironment(shell: string): NodeJS.ProcessEnv {
  const { HOME, USER, TMPDIR } = process.env;
  return {
    ...compact({ HOME, USER, TMPDIR }),
    SHELL: shell,
    TERM: 'xterm-256color',
    APPLE_SUPPRESS_DEVELOPER_TOOL_POPUP: '1',
    GIT_TERMINAL_PROMPT: '0',
  };
}

/** Variables of the build of our own pages. */
export function shouldSkipEnvVar(name: string): boolean {
  return name.startsWith('RENDERER_');
}

/** What stands behind the marker; profile scripts may have printed anything before it. */
export function parseShellEnv(output: string): [name: string, value: string][] {
  const listed = output.split(MARKER)[1]?.trim() ?? '';
  return listed.split('\n').flatMap((line) => {
    const end = line.indexOf('=');
    const name = line.slice(0, end);
    return end > 0 && !shouldSkipEnvVar(name) ? [[name, line.slice(end + 1)]] : [];
  });
}

export function fallbackPath(path: string | undefined, home: string): string {
  const common = [
    '/opt/homebrew/bin',
    '/opt/homebrew/sbin',
    '/usr/local/bin',
    '/usr/local/sbin',
    join(home, '.local/bin'),
    join(home, '.velto-runtime/bin'),
    join(home, '.cargo/bin'),
  ];
  return [...new Set([...common, ...(path || SYSTEM_PATH).split(':')])].join(':');
}
