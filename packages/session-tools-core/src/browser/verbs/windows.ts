/*
 * Opens, focuses, lists, resizes and gives up browser windows, and reports the state they end in.
 * Most verbs make their change through fns and then read the window list again, so that the
 * summary shows the result and not the state before. Opening in the foreground also waits for the
 * window to become visible, with limits that environment variables can change.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { BrowserPaneFns } from '../../browser-pane-fns.ts';
import { isNumber } from '../parse.ts';
import { formatLifecycleResultLine, report, reportWithoutHint, shortText, summarizeWindows } from '../report.ts';
import type { Verb } from '../types.ts';

const NO_DISPLAY = 'This machine has no display: nobody can see the window.';

/**
 * An unset, non-numeric, infinite, zero or negative setting gives the fallback, while a positive
 * one below the floor is raised to it. With floor 100 and fallback 1500, "40" gives 100 and "0"
 * gives 1500.
 */
function durationSetting(variable: string, floor: number, fallback: number): number {
  const value = Number(process.env[variable]);
  return Number.isFinite(value) && value > 0 ? Math.max(floor, value) : fallback;
}

/** Answers how the wait ended, in the words of the report. */
async function waitForForegroundOpenVisibility(fns: BrowserPaneFns, instanceId: string): Promise<string> {
  const end = Date.now() + durationSetting('VELTO_BROWSER_OPEN_SETTLE_TIMEOUT_MS', 100, 1500);
  // Only a listed window marked invisible is hidden. One missing from the list is not, so it ends
  // the wait as well.
  const isHidden = async () => (await fns.listWindows()).some(({ id, isVisible }) => id === instanceId && !isVisible);
  while (Date.now() < end) {
    if (!(await isHidden())) return 'wait-loop';
    await delay(durationSetting('VELTO_BROWSER_OPEN_SETTLE_POLL_MS', 25, 100));
  }
  // One more look after the deadline, since the window may have appeared during the last pause.
  // Only a window still hidden gets the focus call.
  if (!(await isHidden())) return 'timeout';
  // The window is open already, so a failing focus call must not fail the whole command.
  await fns.focusWindow(instanceId).catch(() => {});
  return 'timeout + focus retry';
}

const open: Verb = async ({ args, fns }) => {
  const isForeground = args.includes('--foreground') || args.includes('-f');
  // Must be read before openPanel: an instance id already in this list is how a reused window is
  // told from a new one.
  const before = await fns.listWindows();
  const { instanceId } = await fns.openPanel({ background: !isForeground });
  // Stays false in the background, where a hidden window is the expected outcome.
  const settle = isForeground && (await waitForForegroundOpenVisibility(fns, instanceId));
  const all = await fns.listWindows();
  const opened = all.find(({ id }) => id === instanceId);
  return report(
    `Opened in-app browser window in ${isForeground ? 'foreground' : 'background'} (instance: ${instanceId})`,
    `Window state: ${before.some(({ id }) => id === instanceId) ? 'reused existing window' : 'created new window'}`,
    `Session windows: ${summarizeWindows(all)}`,
    settle && `Visibility settle: ${settle}`,
    opened &&
      `Visible: ${opened.isVisible}, ownerType: ${opened.ownerType}, boundSessionId: ${opened.boundSessionId ?? 'none'}`,
    isForeground && !(await fns.hasDisplay()) && NO_DISPLAY,
  );
};

const focus: Verb = async ({ args, fns }) => {
  const { instanceId, title, url } = await fns.focusWindow(args[0]);
  return report(
    `Focused browser window ${instanceId}`,
    `Title: ${title}`,
    `URL: ${url}`,
    !(await fns.hasDisplay()) && NO_DISPLAY,
  );
};

const windows: Verb = async ({ fns }) => {
  const all = await fns.listWindows();
  return reportWithoutHint(
    `Browser windows: ${summarizeWindows(all)}`,
    ...all.flatMap(({ id, title, url, isVisible, ownerType, ownerSessionId, boundSessionId }) => [
      `- ${id}: "${shortText(title)}" ${shortText(url)}`,
      `  visible: ${isVisible}, ownerType: ${ownerType}, owner: ${ownerSessionId ?? 'none'}, lockedTo: ${boundSessionId ?? 'none'}`,
    ]),
  );
};

/**
 * The array elements are evaluated in order, so the operation has finished before the windows are
 * listed. Without a first argument, the operation receives undefined and the choice of window is
 * left to it.
 */
const lifecycle =
  (operation: 'releaseControl' | 'closeWindow' | 'hideWindow'): Verb =>
  async ({ args, fns }) =>
    reportWithoutHint(
      formatLifecycleResultLine(await fns[operation](args[0])),
      `Session windows: ${summarizeWindows(await fns.listWindows())}`,
    );

const resize: Verb = async ({ args: [width, height], fns }) => {
  // A side left out is undefined and has to pass isNumber like the other, so one number alone is
  // refused.
  if (![width, height].every(isNumber))
    throw new Error('window-resize requires width and height. Example: window-resize 1440 900');
  // The size applied may differ from the one asked for, which is why the report gives both.
  const applied = await fns.windowResize(Number(width), Number(height));
  return report(`Window resized to ${applied.width}x${applied.height} (requested ${width}x${height})`);
};

export const WINDOW_VERBS = {
  open,
  focus,
  windows,
  release: lifecycle('releaseControl'),
  close: lifecycle('closeWindow'),
  hide: lifecycle('hideWindow'),
  'window-resize': resize,
};
