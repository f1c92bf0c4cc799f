/*
 * Converts one document in a process of its own and sends the parent either its text or a refusal
 * in words. A second thread kills the process when the time is up.
 */
import { readFile } from 'node:fs/promises';
import { Worker } from 'node:worker_threads';
import { engineError, EngineError } from '@velto/shared/i18n/say';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Conversion } from './read-office-file.ts';

const [path = '', seconds, drawingsTo] = process.argv.slice(2);

// A document can keep this thread busy for ever, also when the server has gone.
const guard = `setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${Number(seconds) * 1000})`;
// Unreferenced, so the waiting timer does not keep a finished process alive.
new Worker(guard, { eval: true, execArgv: [] }).unref();

process.on('disconnect', () => process.exit());

async function convert(): Promise<Conversion> {
  try {
    const { readDocument } = await import('./office-to-markdown.ts');
    return { document: await readDocument(path, await readFile(path), drawingsTo) };
  } catch (error) {
    const isTold = error instanceof EngineError;
    const failure = isTold ? error : engineError('engine.document.unreadable', { reason: messageOf(error) });
    return { refusal: failure.message };
  }
}

// Exits only in the callback, or the message could be lost.
process.send!(await convert(), () => process.exit());
