import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { getProxyEnvVars } from '@velto/shared/config/proxy';
import type { MessagingLogger } from '../../logger.ts';
import { encodeMessage, readFrames, readLines } from './protocol.ts';
import type { WhatsAppWorkerCommand, WhatsAppWorkerEvent } from './protocol.ts';

const SHUTDOWN_MS = 2000;

/** The worker runs a library that is not ours, so it gets none of the keys in this process's environment. */
const PASSED_ON =
  /^(PATH|HOME|USERPROFILE|SYSTEMROOT|TMPDIR|TE?MP|VELTO_CONFIG_DIR|NODE_EXTRA_CA_CERTS|(HTTPS?|NO)_PROXY)$/i;

function workerEnvironment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => PASSED_ON.test(name));
  return { ...Object.fromEntries(inherited), ...getProxyEnvVars(), NODE_USE_ENV_PROXY: '1' };
}

interface WorkerListener {
  onFrame(frame: WhatsAppWorkerEvent): void;
  onExit(code: number | null, signal: NodeJS.Signals | null): void;
}

export class WorkerProcess {
  /** Fails when the program cannot be run. */
  readonly started: Promise<unknown>;
  readonly #child: ChildProcessWithoutNullStreams;
  readonly #log: MessagingLogger;

  constructor(runtimeBin: string, workerEntry: string, log: MessagingLogger, { onFrame, onExit }: WorkerListener) {
    const child = spawn(runtimeBin, [workerEntry], { env: workerEnvironment(), windowsHide: true });
    this.#child = child;
    this.#log = log;
    this.started = once(child, 'spawn');
    const logFailure = ({ message: error }: Error) =>
      log.error('failed to send command to WhatsApp worker', { event: 'whatsapp_worker_command_failed', error });
    child.on('error', logFailure);
    child.stdin.on('error', logFailure);
    readFrames(child.stdout, onFrame);
    readLines(child.stderr, (line) => log.warn('WhatsApp worker stderr', { event: 'whatsapp_worker_stderr', line }));
    // Not "exit", which can come before the last frames are read.
    child.on('close', onExit);
  }

  get isWritable(): boolean {
    return this.#child.stdin.writable;
  }

  write(command: WhatsAppWorkerCommand): void {
    this.#child.stdin.write(encodeMessage(command));
  }

  /** Asks the worker to end, and kills it when it does not. */
  async stop(): Promise<void> {
    this.#log.info('shutting down WhatsApp worker', { event: 'whatsapp_worker_shutdown' });
    if (this.isWritable) this.write({ type: 'shutdown' });
    await once(this.#child, 'close', { signal: AbortSignal.timeout(SHUTDOWN_MS) }).catch(() =>
      this.#child.kill('SIGKILL'),
    );
  }
}
