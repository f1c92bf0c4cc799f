import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { Terminal } from '@xterm/xterm';
import { desktopApi } from '../../lib/desktop-api.ts';

const GREY = 90;
const RED = 31;
const notice = (colour: number, text: string) => `\r\n\u001B[${colour}m[${text}]\u001B[0m\r\n`;
const failureNotice = (reason?: string) =>
  notice(RED, i18n.t('terminal.failedToStart') + (reason ? `: ${reason}` : ''));
const exitNotice = (code: number) => notice(GREY, i18n.t('terminal.exited') + (code ? ` (${code})` : ''));

type Screen = Pick<Terminal, 'cols' | 'rows' | 'write' | 'reset' | 'onData' | 'onResize' | 'textarea'>;

/** A lost line shows when it is back: the terminal is attached again. */
const ignore = () => {};

/** Joins a screen and a shell. The returned function parts them; the shell runs on. */
export function attachTerminal(screen: Screen, id: string, cwd?: string): () => void {
  const api = desktopApi();
  /** What comes before the answer to the attachment may stand in its snapshot too. */
  let held: string[] | undefined;
  let attempt = 0;
  let hasEnded = false;
  let isReplaying = false;
  let unsent = '';
  const show = (text: string) => (held ? void held.push(text) : screen.write(text));
  const sendTyped = () => {
    const data = unsent;
    unsent = '';
    void api.writeTerminal(id, data).catch(ignore);
  };
  /** Also what a program asks the screen for, which can be a hundred thousand answers at once. */
  const type = (data: string) => {
    if (isReplaying) return;
    if (!unsent) queueMicrotask(sendTyped);
    unsent += data;
  };
  const sendSize = () => void api.resizeTerminal(id, screen.cols, screen.rows).catch(ignore);

  async function attach(): Promise<void> {
    const own = ++attempt;
    held = [];
    const result = await api
      .createTerminal(id, { cwd, cols: screen.cols, rows: screen.rows })
      .catch((failure: unknown) => ({ ok: false, error: describeFailure(failure), snapshot: undefined }));
    if (own !== attempt) return;
    const early = held.join('');
    held = undefined;
    if (!result.ok) return screen.write(failureNotice(result.error));
    sendSize();
    if (!result.snapshot) return screen.write(early);
    // Old questions of a program, such as for the cursor's place, must not be answered into the shell again.
    isReplaying = true;
    screen.reset();
    screen.write(result.snapshot, () => (isReplaying = false));
  }

  const subscriptions = [
    api.onTerminalData((output) => output.id === id && show(output.data)),
    api.onTerminalExit((exit) => {
      if (exit.id !== id) return;
      hasEnded = true;
      show(exitNotice(exit.exitCode));
    }),
    api.onReconnected(() => hasEnded || void attach()),
  ];
  const listeners = [screen.onData(type), screen.onResize(sendSize)];
  // The shell has one size, and another window may have given it its own.
  screen.textarea?.addEventListener('focus', sendSize);
  void attach();
  return () => {
    attempt++;
    for (const end of subscriptions) end();
    for (const listener of listeners) listener.dispose();
    screen.textarea?.removeEventListener('focus', sendSize);
  };
}
