import { setTimeout as delay } from 'node:timers/promises';
import { withinLimit } from './time-limit.ts';

/** Sends one command to the process of a page or of a frame. */
export type Send = (method: string, params?: object) => Promise<unknown>;

const ANSWER_MS = 1000;
/** Time for a page's timer to begin the next endless script. */
const RELAPSE_MS = 200;
const ATTEMPTS = 3;

const isAnswered = (send: Send, method: string, params?: object) =>
  withinLimit(ANSWER_MS, method, send(method, params)).then(
    () => true,
    () => false,
  );

/** False where no script was in the way. */
async function endScript(send: Send): Promise<boolean> {
  if (await isAnswered(send, 'Runtime.evaluate', { expression: '0' })) return false;
  return isAnswered(send, 'Runtime.terminateExecution');
}

/**
 * Ends the load or the script that keeps a page from answering, so that the next command works. A frame from another
 * site hangs in a process of its own. False when the page began again and again, and had to be left.
 */
export async function freePage(page: Send, frames: Send[]): Promise<boolean> {
  const endScripts = async () => (await Promise.all([page, ...frames].map(endScript))).includes(true);
  await isAnswered(page, 'Page.stopLoading');
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    if (!(await endScripts())) return true;
    await delay(RELAPSE_MS);
  }
  const leaving = page('Page.navigate', { url: 'about:blank' }).catch(() => {});
  for (let attempt = 0; attempt < ATTEMPTS && (await endScripts()); attempt++);
  await withinLimit(ANSWER_MS, 'Leaving', leaving).catch(() => {});
  return false;
}
