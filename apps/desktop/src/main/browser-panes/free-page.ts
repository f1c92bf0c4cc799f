import { setTimeout as delay } from 'node:timers/promises';
import { TimeLimitError, withinLimit } from '@velto/shared/utils/within-limit';

/** Sends one command to the process of a page or of a frame. */
export type Send = (method: string, params?: object) => Promise<unknown>;

const ANSWER_MS = 1000;
/** Time for a page's timer to begin the next endless script. */
const RELAPSE_MS = 200;
const ATTEMPTS = 3;
/** A page may be busy with other things than a script, as with a dialog or a large snapshot. */
const MAX_LOOKS = 8;

/** A frame that has gone refuses at once, and is in nobody's way. */
const isAnswered = (send: Send, method: string, params?: object) =>
  withinLimit(ANSWER_MS, method, send(method, params)).then(
    () => true,
    (error) => !(error instanceof TimeLimitError),
  );

async function endScript(send: Send): Promise<'free' | 'ended' | 'busy'> {
  if (await isAnswered(send, 'Runtime.evaluate', { expression: '0' })) return 'free';
  return (await isAnswered(send, 'Runtime.terminateExecution')) ? 'ended' : 'busy';
}

/**
 * Ends the load or the script that keeps a page from answering, so that the next command works. A frame from another
 * site hangs in a process of its own. False when the page began again and again, and had to be left.
 */
export async function freePage(page: Send, frames: Send[]): Promise<boolean> {
  const endScripts = () => Promise.all([page, ...frames].map(endScript));
  await isAnswered(page, 'Page.stopLoading');
  for (let looks = 1, ended = 0; ended < ATTEMPTS; looks++) {
    const states = await endScripts();
    if (states.every((state) => state === 'free') || looks === MAX_LOOKS) return true;
    if (states.includes('ended')) ended++;
    await delay(RELAPSE_MS);
  }
  const leaving = page('Page.navigate', { url: 'about:blank' }).catch(() => {});
  for (let attempt = 0; attempt < ATTEMPTS && (await endScripts()).some((state) => state !== 'free'); attempt++);
  await withinLimit(ANSWER_MS, 'Leaving', leaving).catch(() => {});
  return false;
}
