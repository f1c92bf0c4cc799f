import type { ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { homedir } from 'node:os';
import { isAbsolute } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { startAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { hasGroups, signalFamily } from '@velto/session-tools-core/runtime/process-family';
import type { CommandLine } from '@velto/session-tools-core/runtime/run-child';
import { createSanitizedEnv } from '@velto/session-tools-core/runtime/sandbox-env';
import { lazyModule } from '../utils/lazy-module.ts';
import { refuseGuardedFiles } from './guarded-arguments.ts';
import { LineBuffer } from './line-buffer.ts';
import { exemptFromWalls, putBehindWalls } from './server-walls.ts';

export interface StdioConfig {
  command: string;
  args?: string[];
  env?: Record<string, string>;
}

/** Finds commands such as "npx" on Windows, too. */
const loadSpawn = lazyModule<typeof spawn>('cross-spawn');
const PATIENCE_MS = 2000;
const MAX_STDERR_LENGTH = 10_000;

/**
 * Runs a local server. Most are started by another program, such as npx, and many run on when their input ends: the
 * library's own transport ends only the first program, and the servers of all chats would pile up.
 */
export class LocalServerTransport implements Transport {
  onmessage: Transport['onmessage'];
  onerror: Transport['onerror'];
  onclose: Transport['onclose'];
  onstderr: (() => void) | undefined;
  /** The end of it. */
  stderr = '';
  readonly #lines = new LineBuffer();
  readonly #closed = Promise.withResolvers<void>();
  readonly #line: CommandLine;
  readonly #env: NodeJS.ProcessEnv;
  #child: ChildProcessWithoutNullStreams | undefined;
  #isBehindWalls = false;
  /** Sent before the first answer: a server that ends without one is started again without walls, and gets them again. */
  #unanswered: JSONRPCMessage[] | undefined = [];
  #isStartedAgain = false;
  #isClosing = false;

  constructor({ command, args = [], env }: StdioConfig) {
    this.#line = { command, args };
    this.#env = { ...createSanitizedEnv(), ...env };
  }

  start(): Promise<void> {
    const line = putBehindWalls(this.#line, this.#env.PATH);
    this.#isBehindWalls = line !== undefined;
    return this.#launch(line ?? this.#line);
  }

  async #launch({ command, args }: CommandLine): Promise<void> {
    const options = { env: this.#env, detached: hasGroups, windowsHide: true };
    const child = startAgentProcess(() => loadSpawn()(command, args, options));
    // At once, or a connection that is given up just now would leave its server running.
    this.#child = child;
    await once(child, 'spawn').catch((error: unknown) => {
      this.#child = undefined;
      throw error;
    });
    for (const emitter of [child, child.stdin, child.stdout]) {
      emitter.on('error', (error: Error) => this.onerror?.(error));
    }
    // On Windows a shell runs the command, and says only in the user's language that there is no such program.
    child.on('error', ({ message }: Error) => (this.stderr += `\n${message}`));
    // Read to the end: a full pipe would stop the server.
    child.stderr.on('data', (chunk: Buffer) => {
      const said = this.stderr + String(chunk);
      // From a whole word on: of a secret that was cut in two, the rest could not be struck out.
      this.stderr = said.length > MAX_STDERR_LENGTH ? said.slice(-MAX_STDERR_LENGTH).replace(/^\S+/, '') : said;
      this.onstderr?.();
    });
    child.stdout.on('data', (chunk: Buffer) => this.#read(chunk));
    child.on('close', () => {
      this.#child = undefined;
      if (this.#isBehindWalls && this.#unanswered && !this.#isClosing) return void this.#startAgain();
      this.#closed.resolve();
      this.onclose?.();
    });
  }

  async #startAgain(): Promise<void> {
    this.#isBehindWalls = false;
    this.#isStartedAgain = true;
    this.stderr = '';
    const messages = [...(this.#unanswered ?? [])];
    try {
      await this.#launch(this.#line);
      for (const message of messages) await this.#write(message);
    } catch (error) {
      this.onerror?.(error as Error);
      this.#closed.resolve();
      this.onclose?.();
    }
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.#unanswered?.push(message);
    if (!this.#isBehindWalls && 'params' in message) {
      await refuseGuardedFiles(message.params, [process.cwd(), homedir(), ...this.#line.args.filter(isAbsolute)]);
    }
    const sent = this.#write(message);
    // It gets this again if it has just ended.
    await (this.#isBehindWalls && this.#unanswered ? sent.catch(() => {}) : sent);
  }

  async #write(message: JSONRPCMessage): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<Error | null | undefined>();
    if (!this.#child) throw new Error('Not connected');
    this.#child.stdin.write(serializeMessage(message), resolve);
    const error = await promise;
    // It is ending, and `onclose` tells so once its last words are read, which say why.
    if (error && !(await this.#closesSoon())) throw error;
  }

  async close(): Promise<void> {
    const child = this.#child;
    this.#isClosing = true;
    if (!child) return;
    child.stdin.end();
    const hasClosed = await this.#closesSoon();
    // What a server leaves running when it ends by itself, such as the user's browser, is none of ours.
    if (hasClosed || child.exitCode !== null || child.signalCode !== null) return;
    signalFamily(child, 'SIGTERM');
    if (!(await this.#closesSoon())) signalFamily(child, 'SIGKILL');
  }

  #closesSoon(): Promise<boolean> {
    const late = wait(PATIENCE_MS, false, { ref: false });
    return Promise.race([late, this.#closed.promise.then(() => true)]);
  }

  #read(chunk: Buffer): void {
    try {
      this.#lines.append(chunk);
    } catch (error) {
      this.onerror?.(error as Error);
      return void this.close();
    }
    while (this.#readMessage());
  }

  /** A line that is no message is passed over: servers print there what they like. */
  #readMessage(): boolean {
    try {
      const message = this.#lines.readMessage();
      if (message) this.#receive(message);
      return message !== null;
    } catch (error) {
      this.onerror?.(error as Error);
      return true;
    }
  }

  #receive(message: JSONRPCMessage): void {
    if (this.#unanswered && this.#isStartedAgain) exemptFromWalls(this.#line);
    this.#unanswered = undefined;
    this.onmessage?.(message);
  }
}
