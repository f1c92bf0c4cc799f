import { spawn, type ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { startAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { hasGroups, signalFamily } from '@velto/session-tools-core/runtime/process-family';
import { type EngineText, quote, say } from '../../i18n/say.ts';
import { EventQueue } from '../backend/event-queue.ts';

const STDERR_LIMIT = 8000;
const KILL_AFTER_MS = 2000;
/** A message that waits for the turn's end gives up after five seconds, and with it the program's conversation. */
const LEAVE_AFTER_MS = 3000;

interface RunOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** A program that prints no line for this long counts as frozen. */
  silenceLimitMs: number;
}

/** One run of the command-line agent. A start that fails is a run without lines. */
export class CursorRun {
  /** Set once the lines have ended, unless the program ended well or was stopped. */
  failure: EngineText | undefined;
  stderr = '';
  isStopped = false;
  readonly #lines = new EventQueue<string>();
  #silence: NodeJS.Timeout;
  #child: ChildProcess | undefined;

  constructor(words: string[], { silenceLimitMs, cwd, env }: RunOptions) {
    const [program, ...args] = words as [string, ...string[]];
    const options = { cwd, env, detached: hasGroups, windowsHide: true };
    this.#silence = setTimeout(() => this.#kill(say('engine.cursor.silent')), silenceLimitMs);
    try {
      const child = startAgentProcess(() => spawn(program, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] }));
      this.#child = child;
      child.on('error', (error) => this.#failToStart(error));
      // What the program leaves running can hold its output open.
      child.on('exit', () => this.leaveSoon());
      child.on('close', () => this.#end(this.#failureOf(child)));
      child.stderr
        .setEncoding('utf8')
        .on('data', (chunk) => (this.stderr = (this.stderr + chunk).slice(-STDERR_LIMIT)));
      createInterface({ input: child.stdout, crlfDelay: Infinity }).on('line', (line) => {
        if (!line.trim() || this.#lines.isComplete) return;
        this.#silence.refresh();
        this.#lines.enqueue(line);
      });
    } catch (error) {
      this.#failToStart(error as Error);
    }
  }

  lines(): AsyncGenerator<string> {
    return this.#lines.drain();
  }

  stop(): void {
    if (this.#lines.isComplete) return;
    this.isStopped = true;
    this.#kill(undefined);
  }

  /** For a program that has said all it was asked for: some never end by themselves. What they started stays. */
  leaveSoon(): void {
    if (this.#lines.isComplete) return;
    clearTimeout(this.#silence);
    this.#silence = setTimeout(() => {
      const child = this.#child!;
      this.#end(this.#failureOf(child));
      if (child.kill('SIGTERM')) setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS).unref();
    }, LEAVE_AFTER_MS);
  }

  #kill(failure: EngineText | undefined): void {
    this.#end(failure);
    const child = this.#child;
    if (!child) return;
    // A command that the agent was running would go on. On Windows that is found only while the agent lives.
    const hangUp = () => signalFamily(child, 'SIGHUP');
    if (hasGroups && child.kill('SIGTERM')) child.once('exit', hangUp);
    else hangUp();
    setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS).unref();
  }

  /** Nothing while it still runs. */
  #failureOf({ exitCode, signalCode }: ChildProcess): EngineText | undefined {
    if (signalCode) return say('engine.cursor.ended', { cause: signalCode });
    const complaint = this.stderr.trim();
    if (!exitCode) return undefined;
    return complaint ? quote(complaint) : say('engine.cursor.exited', { code: exitCode });
  }

  #failToStart({ code, message }: NodeJS.ErrnoException): void {
    if (code === 'E2BIG' || code === 'ENAMETOOLONG') this.#end(say('engine.cursor.tooLong'));
    else this.#end(say('engine.cursor.notStarted', { reason: message }));
  }

  #end(failure: EngineText | undefined): void {
    if (this.#lines.isComplete) return;
    clearTimeout(this.#silence);
    this.failure = failure;
    this.#lines.complete();
  }
}
