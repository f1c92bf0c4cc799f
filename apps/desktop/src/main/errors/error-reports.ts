/*
 * Reduces an error to its type and stack frames and sends that at most once per run. `capture` is
 * the way in: it outlines the error, compares the outline with those already sent, and loads the
 * sender when the first report needs it. The set of outlines and the sender belong to the
 * instance, so the limits hold for the application as long as it uses the one exported at the end.
 */
import { createHash } from 'node:crypto';
import { homedir, hostname } from 'node:os';
import { redactSecrets } from '@velto/shared/utils/redact-secrets';
import { getAppVersion } from '@velto/shared/version';
import { isPackaged } from '../host/paths.ts';
import { mainLog } from '../logger/index.ts';
import { RELEASE } from '../release/index.ts';
import type { Send } from './report-sender.ts';

/** A fault in a loop must not keep the line busy. */
const MAX_REPORTS_PER_RUN = 50;
/**
 * Matches `    at save (/a/save.ts:12:3)`, and also a frame without brackets. A frame without line
 * and column, such as `at new Promise (<anonymous>)`, is left out.
 */
const FRAME = /^ {4}at .*:\d+:\d+\)?$/;

export interface Failure {
  name?: string;
  message: string;
  stack?: string;
}

export interface ErrorTags {
  errorSource: string;
  sessionId?: string;
}

/** Type and frames only: a message can hold prompts, paths and keys, also in lines that look like frames. */
function outlineOf({ name, message, stack = '' }: Failure, home: string): { type: string; frames: string } {
  // Without a name, the text before the first colon of the stack serves: `RangeError: too long`
  // gives RangeError.
  const type = name ?? stack.split(':', 1)[0]!;
  const told = new Set(message.split('\n'));
  const frames = stack.split('\n').filter((line) => FRAME.test(line) && !told.has(line));
  // A name can be free text too, so one that is not a single word ending in Error or Exception is
  // sent as Error.
  return {
    type: /^\w*(Error|Exception)$/.test(type) ? type : 'Error',
    frames: redactSecrets(frames.join('\n')).replaceAll(home, '~'),
  };
}

/** Tells the developers where bugs happen. Without an address nothing is loaded or sent. */
export class ErrorReports {
  readonly #address: string | undefined;
  readonly #sent = new Set<string>();
  #sender: Promise<Send> | undefined;

  constructor(address: string | undefined) {
    this.#address = address;
  }

  /** Never fails. */
  async capture(error: unknown, tags: ErrorTags): Promise<void> {
    if (!this.#address) return;
    try {
      // Anything can be thrown. A string or null has no message to read and goes out without
      // frames.
      const failure = typeof (error as Failure | null)?.message === 'string' ? (error as Failure) : { message: '' };
      const { type, frames } = outlineOf(failure, homedir());
      if (this.#sent.has(type + frames) || this.#sent.size >= MAX_REPORTS_PER_RUN) return;
      // Noted before the first await, so that the same fault is a repeat even while its first
      // report is under way. A report that fails is not tried again.
      this.#sent.add(type + frames);
      // The promise is kept, not its result, so reports that come at the same time share one
      // sender.
      const send = await (this.#sender ??= this.#connect(this.#address));
      await send(type, frames, { ...tags });
    } catch (failure) {
      mainLog.warn('An error could not be reported:', failure);
    }
  }

  async #connect(address: string): Promise<Send> {
    const { createSender } = await import('./report-sender.ts');
    // Hashed, so that reports of one machine can be counted together without naming the host or
    // the user's folder.
    const machine = createHash('sha256').update(hostname() + homedir());
    return createSender(address, {
      release: getAppVersion(),
      environment: isPackaged ? 'production' : 'development',
      user: { id: machine.digest('hex').slice(0, 16) },
    });
  }
}

export const errorReports: ErrorReports = new ErrorReports(
  process.env['VELTO_ERROR_REPORT_URL'] ?? RELEASE?.errorReportUrl,
);
