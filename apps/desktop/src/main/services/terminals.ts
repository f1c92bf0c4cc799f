import { execFile } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter } from 'node:path';
import { promisify } from 'node:util';
import { attempt } from '@velto/core/attempt';
import type { IPty } from '@lydell/node-pty';
import type { EventSink } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { TerminalCreateResult, TerminalOptions } from '@velto/shared/protocol/host';
import { messageOf } from '@velto/shared/utils/message-of';
import { TerminalInput } from './terminal-input.ts';
import { TerminalOutput } from './terminal-output.ts';

/** With these, an agent program started in the terminal would take itself for a child of another. */
const STRIPPED_ENV_KEYS = ['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', 'CLAUDE_CODE_SSE_PORT', 'CLAUDE_CODE_CHILD_SESSION'];
/** The application's own secret, and what its start set for Node: the user's `npm` and `node` would obey it. */
const OWN_ENV_KEY = /^(?:VELTO_SERVER_TOKEN$|NODE_OPTIONS$|npm_)/;
const PACKAGE_FOLDER = /[\\/]node_modules[\\/]/;
/** A shell can ignore the hang-up, and would run on where nobody can reach it. */
const KILL_GRACE_MS = 2000;
const TERM = 'xterm-256color';

interface Terminal {
  pty: IPty;
  input: TerminalInput;
  output: TerminalOutput;
  /** Output holds what people type, so it goes only to those who opened this terminal. */
  viewers: Set<string>;
}

export function buildTerminalEnv(env: Record<string, string> = {}): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env)
    .filter(([key]) => !STRIPPED_ENV_KEYS.includes(key) && !OWN_ENV_KEY.test(key))
    .map(([key, value = '']) => [key, key.toUpperCase() === 'PATH' ? withoutPackageFolders(value) : value]);
  return { ...Object.fromEntries(inherited), ...env, TERM };
}

function withoutPackageFolders(path: string): string {
  const folders = path.split(delimiter);
  return folders.filter((folder) => !PACKAGE_FOLDER.test(folder)).join(delimiter);
}

function usualShell(): string {
  if (process.platform === 'win32') return 'powershell.exe';
  if (process.platform === 'darwin') return '/bin/zsh';
  return ['/bin/bash', '/bin/zsh'].find(existsSync) ?? '/bin/sh';
}

function endShell(pty: IPty): void {
  pty.kill();
  if (process.platform === 'win32') return;
  const timer = setTimeout(() => pty.kill('SIGKILL'), KILL_GRACE_MS).unref();
  pty.onExit(() => clearTimeout(timer));
}

const toCells = (size: number): number => Math.max(1, Math.trunc(size) || 1);

function startingFolder(cwd: string | undefined): string {
  return attempt(() => (cwd && statSync(cwd).isDirectory() ? cwd : homedir()), homedir());
}

/** The shells of this machine. One outlives its views, and ends when it is killed, exits, or the application quits. */
export class PtyManager {
  readonly #terminals = new Map<string, Terminal>();
  #push: EventSink | undefined;

  setEventSink(push: EventSink): void {
    this.#push = push;
  }

  /** Attaches to the shell of that id, or starts it. Never throws. */
  async create(id: string, clientId: string, options: TerminalOptions = {}): Promise<TerminalCreateResult> {
    try {
      const { spawn } = await import('@lydell/node-pty');
      if (!this.#terminals.has(id)) {
        const { shell, cwd, cols = 80, rows = 24, env } = options;
        const pty = spawn(shell || process.env['SHELL'] || usualShell(), [], {
          name: TERM,
          cols: toCells(cols),
          rows: toCells(rows),
          cwd: startingFolder(cwd),
          env: buildTerminalEnv(env),
        });
        this.#adopt(id, pty);
      }
      const { pty, output, viewers } = this.#terminals.get(id)!;
      viewers.add(clientId);
      return { ok: true, pid: pty.pid, snapshot: output.snapshot() || undefined };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  }

  write(id: string, data: string): void {
    this.#terminals.get(id)?.input.write(data);
  }

  resize(id: string, cols: number, rows: number): void {
    this.#tell(id, (pty) => pty.resize(toCells(cols), toCells(rows)));
  }

  /** Whether a program runs in it that has the keys, and not the shell. Windows doesn't tell. */
  async isBusy(id: string): Promise<boolean> {
    const { pid } = this.#terminals.get(id)?.pty ?? {};
    if (!pid || process.platform === 'win32') return false;
    const asked = await promisify(execFile)('ps', ['-o', 'pgid=,tpgid=', '-p', String(pid)]).catch(() => undefined);
    const [own, front] = asked?.stdout.trim().split(/\s+/) ?? [];
    return own !== front;
  }

  kill(id: string): void {
    this.#tell(id, endShell);
    this.#terminals.get(id)?.output.dispose();
    this.#terminals.delete(id);
  }

  killAll(): void {
    for (const id of this.#terminals.keys()) this.kill(id);
  }

  forgetClient(clientId: string): void {
    for (const { viewers } of this.#terminals.values()) viewers.delete(clientId);
  }

  #tell(id: string, act: (pty: IPty) => void): void {
    const terminal = this.#terminals.get(id);
    try {
      if (terminal) act(terminal.pty);
    } catch {
      // The terminal's shell is just ending.
    }
  }

  #adopt(id: string, pty: IPty): void {
    const viewers = new Set<string>();
    const output = new TerminalOutput(pty, (data) => {
      for (const clientId of viewers)
        this.#push?.(RPC_CHANNELS.terminal.DATA, { to: 'client', clientId }, { id, data });
    });
    this.#terminals.set(id, { pty, input: new TerminalInput(pty), output, viewers });
    pty.onData((data) => output.add(data));
    pty.onExit(({ exitCode, signal }) => {
      output.finish();
      const current = this.#terminals.get(id);
      // The late end of a killed shell is no news about the one that has its id now.
      if (current && current.pty !== pty) return;
      this.#terminals.delete(id);
      const end = { id, exitCode, signal: signal || undefined };
      for (const clientId of viewers) this.#push?.(RPC_CHANNELS.terminal.EXIT, { to: 'client', clientId }, end);
    });
  }
}

export const ptyManager = new PtyManager();
