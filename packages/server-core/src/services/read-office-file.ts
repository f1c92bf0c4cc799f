import { fork } from 'node:child_process';
import { getCompileCacheDir } from 'node:module';
import { fileURLToPath } from 'node:url';
import { engineError } from '@velto/shared/i18n/say';
import type { DocumentText } from './office-to-markdown.ts';

const PROGRAM = fileURLToPath(new URL('./office-process.ts', import.meta.url));
const LIMITS = { seconds: 60, megabytes: 1500 };
/** Whoever sends many at once can't take the whole machine. */
const MOST_AT_ONCE = 2;
const waiting: (() => void)[] = [];
let running = 0;

/** Models refuse more pages at once, and with them every later message of the chat. */
const MOST_PAGES = 100;

/** Whether models can be shown a PDF as it is. */
export const isShowable = (document?: DocumentText): boolean =>
  document?.pages !== undefined && document.pages <= MOST_PAGES;

export interface Conversion {
  document?: DocumentText;
  refusal?: string;
}

/**
 * A document's text, nothing for what is none, or a failure that tells its user why there is none. Scanned pages become
 * pictures, in files whose names begin with `drawingsTo`. It is read in a process of its own: a large sheet takes many
 * seconds, and a thread that uses up its memory takes the whole server with it.
 */
export async function readOfficeFile(
  path: string,
  limits = LIMITS,
  drawingsTo?: string,
): Promise<DocumentText | undefined> {
  if (running === MOST_AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve));
  else running++;
  try {
    const { document, refusal } = await convert(path, limits, drawingsTo);
    if (refusal) throw new Error(refusal);
    return document;
  } finally {
    const next = waiting.shift();
    if (next) next();
    else running--;
  }
}

function convert(path: string, { seconds, megabytes }: typeof LIMITS, drawingsTo?: string): Promise<Conversion> {
  return new Promise((resolve, reject) => {
    const startedAt = performance.now();
    const child = fork(PROGRAM, [path, String(seconds), ...(drawingsTo ? [drawingsTo] : [])], {
      execArgv: [`--max-old-space-size=${megabytes}`],
      // It reads what strangers have sent, and needs no keys for that.
      env: { NODE_COMPILE_CACHE: getCompileCacheDir(), SystemRoot: process.env.SystemRoot },
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    });
    child.on('message', (answer) => resolve(answer as Conversion));
    child.on('error', reject);
    child.on('exit', () => {
      const isSlow = performance.now() - startedAt > seconds * 1000;
      reject(isSlow ? engineError('engine.document.slow', { seconds }) : engineError('engine.document.memory'));
    });
  });
}
