import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { withoutOwnSecrets } from '@velto/session-tools-core/runtime/own-secrets';
import { i18n } from '@velto/shared/i18n/instance';
import { z } from 'zod';
import { say } from '@velto/shared/i18n/say';
import { mainLog } from '../logger/index.ts';

const UV_GUIDE = 'https://docs.astral.sh/uv/getting-started/installation/';

const Answer = z.object({
  text: z.string().nullish(),
  language: z.string().nullish(),
  durationMs: z.number().nullish(),
  error: z.string().nullish(),
  ready: z.boolean().nullish(),
});
export type Answer = z.infer<typeof Answer>;

function parseAnswer(line: string): Answer | undefined {
  try {
    return Answer.parse(JSON.parse(line));
  } catch {
    // The libraries of the model print what they like.
    return undefined;
  }
}

function describeError(error: NodeJS.ErrnoException): string {
  return error.code === 'ENOENT' ? i18n.t('dictation.needsUv', { link: UV_GUIDE }) : error.message;
}

/** The process that holds the speech model: one line in, one line out. */
export class TranscriberProcess {
  readonly #child: ChildProcessWithoutNullStreams;
  #answer: ((answer: Answer) => void) | undefined;
  #hasEnded = false;
  /** The next answer that stays away ends it. */
  #isOverdue = false;

  constructor({ VELTO_UV, VELTO_SCRIPTS = '' }: NodeJS.ProcessEnv) {
    const words = ['run', '--quiet', join(VELTO_SCRIPTS, 'transcribe.py'), '--serve'];
    const env = withoutOwnSecrets(process.env);
    const child = spawn(VELTO_UV || 'uv', words, { env, windowsHide: true });
    this.#child = child;
    createInterface({ input: child.stdout }).on('line', (line) => {
      const answer = parseAnswer(line);
      if (answer?.ready) this.#isOverdue = true;
      else if (answer) this.#settle(answer);
    });
    child.stderr.on('data', (chunk) => mainLog.debug('[voice]', String(chunk).trim()));
    // The end of the process is told by the two events below.
    child.stdin.on('error', () => {});
    child.on('error', (error) => this.#ended(describeError(error)));
    child.on('close', (code) => this.#ended(say('engine.dictation.stopped', { code: code ?? 'no code' }).words));
  }

  get hasEnded(): boolean {
    return this.#hasEnded;
  }

  /** One at a time. Never fails: what went wrong is the answer's `error`. */
  ask(audio: string, language: string | undefined): Promise<Answer> {
    this.#child.stdin.write(`${JSON.stringify({ audio, language })}\n`);
    return new Promise((resolve) => (this.#answer = resolve));
  }

  /** Somebody has waited too long. Only the first time may be due to the model's download, which goes on. */
  giveUp(): void {
    if (this.#isOverdue) this.end();
    this.#isOverdue = true;
  }

  end(): void {
    this.#child.stdin.end();
    this.#child.kill();
    this.#ended(say('engine.dictation.stopped', { code: 'no code' }).words);
  }

  #ended(error: string): void {
    this.#hasEnded = true;
    this.#settle({ error });
  }

  #settle(answer: Answer): void {
    this.#answer?.(answer);
    this.#answer = undefined;
  }
}
