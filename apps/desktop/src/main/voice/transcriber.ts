/*
 * Queues recordings by client and hands them one at a time to a single child process, each as a
 * file in a temporary folder of its own. A call to transcribe puts its request into the queue,
 * starts the work loop unless it runs already, and waits for the request to be settled by an
 * answer, a newer recording or the time limit. The process is started when first needed, kept
 * between requests and ended after idle time.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { RequestResult } from '@velto/shared/protocol/contract/index';
import { say } from '@velto/shared/i18n/say';
import { type Answer, TranscriberProcess } from './transcriber-process.ts';

type Transcript = RequestResult<'voice:transcribe'>;

/** The first request on a machine also waits for the model's download. */
const TIMEOUT_MS = 300_000;
/** The model takes a gigabyte. */
const IDLE_MS = 600_000;

export interface Recording {
  clientId: string;
  audio: Uint8Array;
  mimeType?: string;
  language?: string;
}

interface Request extends Recording {
  /**
   * The resolver of a promise, so the first call counts and later ones do nothing.
   */
  settle(answer: Answer): void;
}

/**
 * Anything unknown or absent becomes webm; "audio/x-m4a" gives mp4.
 */
export function extensionFor(mimeType = ''): string {
  if (mimeType.includes('ogg')) return 'ogg';
  if (mimeType.includes('mp4') || mimeType.includes('m4a')) return 'mp4';
  return mimeType.includes('wav') ? 'wav' : 'webm';
}

/** Turns recordings into text on this machine, one after the other. */
export class Transcriber {
  readonly #env: NodeJS.ProcessEnv;
  /** By client: dictation sends its growing recording again and again, and only the last one is of use. */
  readonly #waiting = new Map<string, Request>();
  #process: TranscriberProcess | undefined;
  #isWorking = false;
  #isDisposed = false;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(env = process.env) {
    this.#env = env;
  }

  async transcribe(recording: Recording): Promise<Transcript> {
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const request = { ...recording, settle: resolve };
    const { clientId } = request;
    this.#waiting.get(clientId)?.settle({ error: 'A newer recording took the place of this one.' });
    this.#waiting.set(clientId, request);
    // Counts from the arrival, so time spent in the queue is included.
    const timer = setTimeout(() => {
      // While this request is at work, a newer one of the same client may wait under the same key
      // and must stay.
      if (this.#waiting.get(clientId) === request) this.#waiting.delete(clientId);
      this.#process?.giveUp();
      resolve({ error: say('engine.dictation.tooLong').words });
    }, TIMEOUT_MS);
    void this.#work();
    const { error, text, language, durationMs } = await promise;
    clearTimeout(timer);
    if (error) throw new Error(error);
    return { text: text?.trim() ?? '', ...(language ? { language } : {}), ...(durationMs ? { durationMs } : {}) };
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#idleTimer);
    this.#process?.end();
  }

  async #work(): Promise<void> {
    if (this.#isWorking) return;
    this.#isWorking = true;
    clearTimeout(this.#idleTimer);
    // The loop also reaches entries added while it awaits an answer, so later requests need no
    // second loop.
    for (const [clientId, request] of this.#waiting) {
      this.#waiting.delete(clientId);
      request.settle(await this.#ask(request).catch((error: Error) => ({ error: error.message })));
    }
    // Nothing is awaited between the end of the loop and this line, so no request can slip in and
    // be left waiting.
    this.#isWorking = false;
    if (!this.#isDisposed) this.#idleTimer = setTimeout(() => this.#process?.end(), IDLE_MS).unref();
  }

  async #ask({ audio, mimeType, language }: Recording): Promise<Answer> {
    const folder = await mkdtemp(join(tmpdir(), 'velto-voice-'));
    try {
      const path = join(folder, `recording.${extensionFor(mimeType)}`);
      await writeFile(path, audio);
      // The application may have been disposed of while the file was written; no process may start
      // after that.
      if (this.#isDisposed) return { error: 'The application is quitting.' };
      if (!this.#process || this.#process.hasEnded) this.#process = new TranscriberProcess(this.#env);
      // Without the await, the folder would be removed before the process has answered.
      return await this.#process.ask(path, language);
    } finally {
      await rm(folder, { recursive: true, force: true });
    }
  }
}
