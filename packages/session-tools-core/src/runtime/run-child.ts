import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { startAgentProcess } from './agent-processes.ts';
import { hasGroups, signalFamily } from './process-family.ts';

export interface CommandLine {
  command: string;
  args: string[];
  /** What the program reads from its file descriptor 3. */
  descriptorInput?: Uint8Array;
}

export interface ChildOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  stdin?: string;
  timeoutMs: number;
  /** Of each stream. The rest is read and dropped, so that an endless printer can't fill the host's memory. */
  maxOutputChars: number;
}

export interface ChildOutcome {
  /** Null when a signal ended it. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  durationMs: number;
}

/** A program that left the group can keep the pipes open for ever. */
const PIPE_GRACE_MS = 1000;

const killFamily = (child: ChildProcess) => signalFamily(child, 'SIGKILL');

/** In groups of their own, programs would outlive the host, and nothing would end them at their time limits. */
const running = new Set<ChildProcess>();
const killAll = () => running.forEach(killFamily);

function watchOver(child: ChildProcess): () => void {
  if (running.size === 0) process.on('exit', killAll);
  running.add(child);
  return () => {
    running.delete(child);
    if (running.size === 0) process.off('exit', killAll);
  };
}

function collect(stream: Readable, limit: number): () => string {
  let text = '';
  stream.setEncoding('utf8').on('data', (chunk: string) => (text += chunk.slice(0, limit - text.length)));
  return () => text;
}

/** A program may end without reading its input. */
const feed = (stream: Writable, input?: string | Uint8Array) => stream.on('error', () => {}).end(input);

/** Runs a program to its end or its time limit, and ends whatever it started. Rejects when it can't be started. */
export async function runChild(line: CommandLine, options: ChildOptions): Promise<ChildOutcome> {
  const { cwd, env, maxOutputChars } = options;
  const startedAt = performance.now();
  const stdio = Array<'pipe'>(line.descriptorInput ? 4 : 3).fill('pipe');
  const child = startAgentProcess(() =>
    spawn(line.command, line.args, { cwd, env, stdio, detached: hasGroups, windowsHide: true }),
  );
  const release = watchOver(child);
  let timedOut = false;
  let timer = setTimeout(() => {
    timedOut = true;
    killFamily(child);
  }, options.timeoutMs);

  try {
    return await new Promise((resolve, reject) => {
      child.on('error', reject);
      if (child.pid === undefined) return;
      const stdout = collect(child.stdout, maxOutputChars);
      const stderr = collect(child.stderr, maxOutputChars);
      const finish = () => {
        const durationMs = Math.round(performance.now() - startedAt);
        resolve({
          exitCode: timedOut ? null : child.exitCode,
          stdout: stdout(),
          stderr: stderr(),
          timedOut,
          durationMs,
        });
      };
      child.on('close', finish).on('exit', () => {
        killFamily(child);
        clearTimeout(timer);
        // After a busy moment timers fire before the waiting output is read.
        timer = setTimeout(() => setImmediate(finish), PIPE_GRACE_MS);
      });
      feed(child.stdin, options.stdin);
      if (line.descriptorInput) feed((child.stdio[3] as Writable & Readable).resume(), line.descriptorInput);
    });
  } finally {
    clearTimeout(timer);
    release();
    for (const stream of child.stdio ?? []) stream?.destroy();
  }
}
