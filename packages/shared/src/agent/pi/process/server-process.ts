/*
 * Runs the coding-agent program as a child process and exchanges JSON lines with it. The
 * constructor spawns it and sends `init`; later messages leave through `send`, while each line of
 * output passes #handleLine and #dispatch, which settle a request or call the listener. The state
 * moves from starting to ready to gone, and once it is gone nothing is sent or read any more. An
 * exit, a failed spawn and a frozen server all end in #lost; `stop` goes through #close first, so
 * the listener hears of no exit that was asked for.
 */
import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { startAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { type EngineError, engineError } from '../../../i18n/say.ts';
import {
  toLine,
  type HostMessage,
  type HostRequest,
  type PiInit,
  type RequestResult,
  type ServerMessage,
} from '../protocol.ts';
import { describeAway } from '../../../utils/disk/workspace-presence.ts';
import { PendingRequests } from './requests.ts';
import { Watchdog } from './watchdog.ts';

/**
 * The first three equal errors in a row reach the listener; from the fourth on they go only to the
 * debug log.
 */
export const MAX_IDENTICAL_SUBPROCESS_ERRORS = 3;
const READY_MS = 60_000;
const ABORT_MS = 5000;
/**
 * Together with KILL_MS this bounds `stop` to about three seconds.
 */
const STOP_MS = 2000;
const KILL_MS = 1000;

export interface Launch {
  command: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  init: PiInit;
}

export interface ServerListener {
  /**
   * Results, errors and pongs are dealt with in #dispatch and don't arrive here.
   */
  onMessage(message: Exclude<ServerMessage, RequestResult | { type: 'error' | 'pong' }>, server: ServerProcess): void;
  /** A failure that the server lives through. */
  onError(text: string, isOneShot: boolean): void;
  /** Not called for a server that was told to stop. */
  onExit(cause: EngineError, server: ServerProcess): void;
  /** Every few seconds while a prompt runs. */
  onBeat(): void;
  debug(message: string): void;
}

/** The stored conversation, or the one to fork, can't be opened. */
export class ConversationLostError extends Error {}

/** One run of the coding-agent server: whatever waits for it is settled when it ends. */
export class ServerProcess {
  readonly cwd: string;
  readonly requests = new PendingRequests();
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #listener: ServerListener;
  readonly #ready = Promise.withResolvers<void>();
  readonly #exited = Promise.withResolvers<void>();
  /**
   * While a prompt runs, each beat of five seconds sends a ping. Twelve beats may pass without a
   * message; the thirteenth, after about 65 seconds of silence, gives the server up.
   */
  readonly #watchdog = new Watchdog(
    () => {
      this.send({ type: 'ping' });
      this.#listener.onBeat();
    },
    () => this.#giveUp(),
  );
  #state: 'starting' | 'ready' | 'gone' = 'starting';
  #lastError = { text: '', count: 0 };

  constructor({ command, args, env, init }: Launch, listener: ServerListener) {
    this.cwd = init.cwd;
    this.#listener = listener;
    // Where the chosen folder has gone, commands are refused, but the program has to start.
    const cwd = existsSync(init.cwd) ? init.cwd : init.workspaceRootPath;
    const child = startAgentProcess(() => spawn(command, args, { cwd, env, windowsHide: true }));
    this.#child = child;
    child.on('error', ({ message }) =>
      this.#lost(engineError('engine.helper.failed', { reason: existsSync(cwd) ? message : describeAway(cwd) })),
    );
    child.on('exit', (code, signal) =>
      this.#lost(engineError('engine.helper.ended', { cause: signal ? `signal ${signal}` : `code ${code}` })),
    );
    // A broken pipe means an exit, which is reported by itself.
    child.stdin.on('error', (error) => listener.debug(`Writing to the Pi subprocess failed: ${error.message}`));
    // With an encoding set, a character split between two chunks is put together again.
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => listener.debug(`[pi stderr] ${chunk.trim()}`));
    createInterface({ input: child.stdout, crlfDelay: Infinity }).on('line', (line) => this.#handleLine(line));
    const giveUp = () => this.#ready.reject(engineError('engine.helper.late', { seconds: READY_MS / 1000 }));
    const timer = setTimeout(giveUp, READY_MS);
    // A start that fails for whatever reason also ends the process. The catch keeps the rejection
    // handled even when nobody awaits `ready`.
    void this.ready.catch(() => this.stop()).finally(() => clearTimeout(timer));
    // Sent before the constructor returns, so no other message can come ahead of it.
    this.send({ type: 'init', ...init });
  }

  get ready(): Promise<void> {
    return this.#ready.promise;
  }

  get isGone(): boolean {
    return this.#state === 'gone';
  }

  send(message: HostMessage): void {
    // Dropped without an error; `request` therefore checks for itself.
    if (this.isGone) return;
    if (message.type === 'prompt') this.#watchdog.notePrompt(message.id);
    this.#child.stdin.write(toLine(message));
  }

  /** Ends what is left of earlier prompts. False when one won't end, and so would hold up every later one. */
  async becomesIdle(): Promise<boolean> {
    // Taken before the abort, since the watchdog forgets the promise when the prompt settles. It
    // also resolves when the process is lost, so the answer is true then too.
    const { work } = this.#watchdog;
    if (!work) return true;
    this.send({ type: 'abort' });
    return resolvesWithin(ABORT_MS, work);
  }

  request<Request extends HostRequest>(request: Request) {
    return this.requests.open<Request['type']>(request.type, (id) => {
      // Thrown inside `open`, this rejects the request at once; `send` would drop the message and
      // leave the caller waiting for the timeout.
      if (this.isGone) throw engineError('engine.helper.gone');
      this.send({ ...request, id });
    });
  }

  /** Resolves when the process has ended, or has not even heard SIGKILL. */
  async stop(): Promise<void> {
    // Has to come before #close, after which `send` lets nothing through.
    this.send({ type: 'shutdown' });
    this.#close(engineError('engine.helper.stopped'));
    this.#child.kill('SIGTERM');
    // #exited is resolved in #lost, which still runs for the exit event after #close.
    if (await resolvesWithin(STOP_MS, this.#exited.promise)) return;
    this.#listener.debug(`Pi subprocess ${this.#child.pid} did not exit after ${STOP_MS}ms; sending SIGKILL`);
    this.#child.kill('SIGKILL');
    await resolvesWithin(KILL_MS, this.#exited.promise);
  }

  #giveUp(): void {
    this.#child.kill('SIGKILL');
    // Doesn't wait for the exit event, so the waiting callers are released now; when that event
    // comes, it finds the state gone and reports nothing.
    this.#lost(engineError('engine.helper.silent'));
  }

  #close(cause: EngineError): void {
    this.#state = 'gone';
    this.#watchdog.stop();
    // Without effect once the server was ready. Before that it fails the start.
    this.#ready.reject(cause);
    this.requests.fail(cause);
  }

  #lost(cause: EngineError): void {
    // Read before #close overwrites it. A second event for the same process, or an exit after
    // `stop`, thus finds no ready state and isn't reported; a failed start shows only in `ready`.
    const wasReady = this.#state === 'ready';
    this.#exited.resolve();
    this.#close(cause);
    if (wasReady) this.#listener.onExit(cause, this);
  }

  #handleLine(line: string): void {
    // Output that was still buffered can arrive after the end.
    if (this.isGone || !line.trim()) return;
    try {
      const message = JSON.parse(line) as ServerMessage | null;
      if (typeof message?.type === 'string') this.#dispatch(message);
    } catch {
      this.#listener.debug(`Invalid JSONL from subprocess: ${line.slice(0, 200)}`);
    }
  }

  #dispatch(message: ServerMessage): void {
    // Any message counts as a sign of life, not just the answer to a ping.
    this.#watchdog.noteSignOfLife();
    if (message.type === 'pong') return;
    // Only marks the prompt as finished; the event still goes on to the listener.
    if (message.type === 'event' && message.event.type === 'agent_settled') this.#watchdog.noteSettled(message.id);
    if (message.type === 'error') return this.#handleError(message.message || 'Unknown subprocess error', message.code);
    // A pong has returned above, so pings between equal errors don't restart their count, while
    // any other message does.
    this.#lastError = { text: '', count: 0 };
    if (isResult(message)) return this.requests.settle(message);
    if (message.type === 'ready') {
      this.#state = 'ready';
      this.#ready.resolve();
    }
    this.#listener.onMessage(message, this);
  }

  #handleError(text: string, code: string | undefined): void {
    if (this.#state === 'starting') {
      // Rejecting `ready` makes the constructor's catch stop the process. The separate class lets
      // a caller tell a lost conversation from other failures.
      return this.#ready.reject(code === 'conversation_lost' ? new ConversationLostError(text) : new Error(text));
    }
    const isOneShot = code === 'mini_completion_error' || code === 'llm_query_error';
    // An error carries no request id, so a one-shot's error fails all waiting one-shots, and any
    // other error fails every waiting request.
    this.requests.fail(new Error(text), { onlyOneShots: isOneShot });
    const count = text === this.#lastError.text ? this.#lastError.count + 1 : 1;
    this.#lastError = { text, count };
    if (count <= MAX_IDENTICAL_SUBPROCESS_ERRORS) this.#listener.onError(text, isOneShot);
    else this.#listener.debug(`Suppressing repeated subprocess error (${count}x): ${text}`);
  }
}

/**
 * Expects a promise that never rejects, as #exited and the watchdog's work never do: a rejection
 * would go unhandled here. Clearing the timer keeps it from holding the host process open.
 */
function resolvesWithin(ms: number, promise: Promise<void>): Promise<boolean> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(false), ms);
    void promise.then(() => resolve(true)).finally(() => clearTimeout(timer));
  });
}

/**
 * Rests on the naming rule of the protocol: a result's type is its request's type plus this
 * ending, and no other server message ends so.
 */
const isResult = (message: ServerMessage): message is RequestResult => message.type.endsWith('_result');
