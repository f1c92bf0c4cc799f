import { setTimeout as delay } from 'node:timers/promises';
import type { PageSends } from '../browser-pane-fns.ts';
import { errorText } from '../response.ts';
import { asksFirst } from './guards.ts';
import { report } from './report.ts';
import type { BrowserCommandResult, VerbCall } from './types.ts';

type Setting = Pick<VerbCall, 'fns' | 'context'>;
type Waiting = PageSends['waiting'];

const LOOK_MS = 150;
/** In which a page sends what a press leads to. */
const SETTLE_MS = 150;
const ACTING_VERBS = /^(navigate|back|forward|click|click-at|drag|fill|type|key|select|upload|paste|evaluate)$/;
const WINDOW_VERBS = /^(open|focus|windows|release|close|hide|window-resize)$/;

/** One question for all that a press sends; a dialog of the page has one of its own. */
function questionOf(waiting: Waiting) {
  const dialog = waiting.find(({ action }) => action === 'answer');
  const [first, ...others] = dialog ? [dialog] : waiting;
  const { action, label, url, content } = first!;
  const rest = others.map((one) => `\n${one.label}\n${one.content ?? ''}`);
  return { action, label, url, content: [content, ...rest].filter(Boolean).join('\n') || undefined };
}

/** Puts what pages would send to the user while a command runs, and notes for the agent what was not sent. */
class Questions {
  readonly notes = new Set<string>();
  mustRepeat = false;
  readonly #setting: Setting;

  constructor(setting: Setting) {
    this.#setting = setting;
  }

  async ask(): Promise<void> {
    const { fns, context } = this.#setting;
    const { waiting, refused } = await fns.pendingSends!();
    for (const what of refused) this.notes.add(`Not sent, since nobody has allowed it: ${what}`);
    if (waiting.length === 0) return;
    let isAlways = false;
    const question = { ...questionOf(waiting), onAlwaysAllow: () => void (isAlways = true) };
    const isAllowed = (await context?.confirmRiskyAction?.(question)) ?? false;
    const ids = waiting.map(({ id }) => id);
    if (await fns.answerSends!(ids, isAllowed, isAlways)) this.mustRepeat = true;
    if (!isAllowed) this.notes.add(`Cancelled: the user declined this: ${question.label}`);
  }

  async askUntil(work: Promise<unknown>): Promise<void> {
    const over = work.then(
      () => true,
      () => true,
    );
    while (!(await Promise.race([over, delay(LOOK_MS, false)]))) await this.ask();
  }
}

/**
 * Runs a command and asks about what its page would send. `again` does it once more, for a form: while its request
 * waits, a page does nothing else, so that was refused until the user has said yes.
 */
export async function askingAboutSends(
  verb: string,
  setting: Setting,
  run: () => Promise<BrowserCommandResult>,
  again: () => Promise<BrowserCommandResult>,
): Promise<BrowserCommandResult> {
  if (!setting.fns.pendingSends || !asksFirst(setting) || WINDOW_VERBS.test(verb)) return run();
  const questions = new Questions(setting);
  // What a page has sent between two commands.
  await questions.ask();
  questions.mustRepeat = false;
  let work = run();
  await questions.askUntil(work);
  if (ACTING_VERBS.test(verb)) await delay(SETTLE_MS);
  await questions.ask();
  if (questions.mustRepeat) {
    await work.catch(() => {});
    await setting.fns.allowNextAct!();
    work = again();
    await questions.askUntil(work);
  }
  // A script fails when its request does, and with it a command on a window that was opened for the request.
  const result = await work.catch((error: unknown) => {
    if (questions.notes.size === 0) throw error;
    return report(`Error: ${errorText(error)}`);
  });
  return { ...result, output: [result.output, ...questions.notes].join('\n') };
}
