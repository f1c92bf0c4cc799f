import type { ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import { startAgentProcess } from '@velto/session-tools-core/runtime/agent-processes';
import { hasGroups, signalFamily } from '@velto/session-tools-core/runtime/process-family';
import { createSanitizedEnv } from '@velto/session-tools-core/runtime/sandbox-env';
import { lazyModule } from '../utils/lazy-module.ts';
import { LineBuffer } from './line-buffer.ts';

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
  readonly #config: StdioConfig;
  readonly #lines = new LineBuffer();
  readonly #closed = Promise.withResolvers<void>();
  #child: ChildProcessWithoutNullStreams | undefined;

  constructor(config: StdioConfig) {
    this.#config = config;
  }

  async start(): Promise<void> {
    const { command, args = [], env } = this.#config;
    const options = { env: { ...createSanitizedEnv(), ...env }, detached: hasGroups, windowsHide: true };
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
      this.#closed.resolve();
      this.onclose?.();
    });
  }

  send(message: JSONRPCMessage): Promise<void> {
    return new Promise((resolve, reject) => {
      if (!this.#child) throw new Error('Not connected');
      this.#child.stdin.write(serializeMessage(message), (error) => (error ? reject(error) : resolve()));
    });
  }

  async close(): Promise<void> {
    const child = this.#child;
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
      if (message) this.onmessage?.(message);
      return message !== null;
    } catch (error) {
      this.onerror?.(error as Error);
      return true;
    }
  }
}
