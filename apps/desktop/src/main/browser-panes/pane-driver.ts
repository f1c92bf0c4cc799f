/*
 * Connects the driver to a pane and builds the operations that can be called on it. Attaching
 * finds the pane's page over a shared browser connection, starts the helpers for logs, drawing,
 * snapshots and actions, and bundles them into one set of parts. The operations are thin: most
 * hand over to those helpers, while navigation, waiting, resizing, challenge detection and upload
 * checks are done here. Waits are bounded by time limits in this code, because the connection
 * itself has none.
 */
import { existsSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import { validateFilePath } from '@velto/server-core/domain/file-path-guard';
import { getWorkspaceAllowedDirs } from '@velto/server-core/domain/workspaces';
import type { PageOperations, SecurityChallenge, WaitCondition } from '@velto/session-tools-core/browser-pane-fns';
import { type Browser, connect, type Page as DriverPage, type Target, TimeoutError } from 'puppeteer-core';
import { DEEPLINK_SCHEME } from '../host/identity.ts';
import type { DriverLine } from '../shell/types.ts';
import type { DrivenPage, DrivenPane } from './driven-pane.ts';
import { outsideTheApplication, runAgentScript } from './agent-script.ts';
import type { Send } from './free-page.ts';
import { findChallengeSignals, passLinksUp, readViewport, scrollPage } from './in-page.js';
import { PaneActions } from './pane-actions.ts';
import { takeRegionScreenshot, takeScreenshot } from './pane-capture.ts';
import { PaneSnapshots, sessionOf } from './pane-snapshot.ts';
import { PaneWorld } from './pane-world.ts';
import { clamp, NAVIGATION_LIMIT_MS, waitLimit } from './time-limit.ts';

interface DriverParts extends DrivenPage {
  actions: PaneActions;
}

export interface PaneDriver extends DriverParts {
  operations: PageOperations;
  /** One for each frame that lives in a process of its own. */
  frameSessions(): Send[];
}

/**
 * Panes on the same line share one connection. The promise is stored and not the browser, so that
 * a second pane attached while the first still connects waits for the same one.
 */
const browsers = new WeakMap<DriverLine, Promise<Browser>>();
const SCROLL_STEPS = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] } as const;
/**
 * The id is a private field of the driver, so it is read by name; an update of the driver can
 * break this.
 */
const idOf = (target: Target) => Reflect.get(target, '_targetId') as string;

export async function attachDriver(pane: DrivenPane): Promise<PaneDriver> {
  const { line, targetId } = await pane.window.driverAccess();
  // No viewport is forced on the pane, and commands of the protocol have no time limit of their
  // own.
  if (!browsers.has(line)) browsers.set(line, connect({ transport: line, defaultViewport: null, protocolTimeout: 0 }));
  const browser = await browsers.get(line)!;
  const target = await browser.waitForTarget((candidate) => idOf(candidate) === targetId);
  const page = await target.asPage();
  pane.logs.watch(page);
  const session = await page.createCDPSession();
  const world = new PaneWorld(session);
  await world.start(targetId, pane);
  // Runs in documents loaded from now on, before their own scripts, so that a page cannot keep an
  // earlier window.open.
  await page.evaluateOnNewDocument(passLinksUp, DEEPLINK_SCHEME);
  const snapshots = new PaneSnapshots(page);
  const parts = { pane, page, session, world, snapshots, actions: new PaneActions(page, snapshots, pane) };
  // A new document starts without the frame, so its state is sent again after each load.
  page.on('domcontentloaded', () => void world.call('showFrame', pane.info.agentControlActive));
  return { ...parts, operations: createOperations(parts), frameSessions: () => frameSessions(page) };
}

/**
 * Frames in the same process share a session, and the set counts it once. That of the main frame
 * is taken out, which leaves nothing for a page whose frames all share it.
 */
function frameSessions(page: DriverPage): Send[] {
  const sessions = new Set(page.frames().map(sessionOf));
  sessions.delete(sessionOf(page.mainFrame()));
  return [...sessions].map((session) => session.send.bind(session) as Send);
}

function createOperations(parts: DriverParts): PageOperations {
  const { pane, page, snapshots, actions } = parts;
  const historyOptions = { timeout: NAVIGATION_LIMIT_MS, waitUntil: 'domcontentloaded' } as const;
  return {
    navigate: (url) => navigate(parts, url),
    goBack: async () => void (await page.goBack(historyOptions)),
    goForward: async () => void (await page.goForward(historyOptions)),
    waitFor: (condition) => waitFor(page, condition),
    windowResize: (width, height) => resize(page, width, height),
    getAccessibilitySnapshot: (words) => snapshots.take(words),
    // An object is a point; a string is a ref, and undefined means the element with the focus.
    describeElement: (target) => (typeof target === 'object' ? actions.describeAt(target) : actions.describe(target)),
    evaluate: async (expression) => page.evaluate(outsideTheApplication(expression)),
    runScript: (expression) => runAgentScript(page, expression),
    screenshot: (options) => takeScreenshot(parts, options),
    screenshotRegion: (target) => takeRegionScreenshot(parts, target),
    getConsoleLogs: async (options) => pane.logs.readConsole(options),
    getNetworkLogs: async (options) => pane.logs.readRequests(options),
    async getDownloads({ action, limit, timeoutMs } = {}) {
      // Running out of time is no error here: the list is answered either way.
      if (action === 'wait') await poll(() => pane.logs.hasNewEndedDownload(), waitLimit(timeoutMs));
      return pane.logs.readDownloads(limit);
    },
    detectSecurityChallenge: () => detectChallenge(page),
    clickElement: (ref, options) => click(parts, ref, options),
    clickAtCoordinates: (x, y) => actions.press({ x, y }),
    drag: (x1, y1, x2, y2) => actions.press({ x: x1, y: y1 }, { x: x2, y: y2 }),
    fillElement: (ref, value) => actions.fill(ref, value),
    typeText: (text) => actions.type(text),
    selectOption: (ref, value) => actions.select(ref, value),
    // The paths are checked first, and the field gets those that the check answers, not the ones
    // passed in.
    uploadFile: async (ref, paths) => actions.upload(ref, await checkUploads(paths, pane.info.workspaceId)),
    async scroll(direction, amount = 500) {
      const [x, y] = SCROLL_STEPS[direction];
      await page.evaluate(scrollPage, x * amount, y * amount);
    },
    sendKey: ({ key, modifiers = [] }) => actions.sendKey(key, modifiers),
    setClipboard: async (text) => void (actions.clipboard = text),
    getClipboard: async () => actions.clipboard,
  };
}

async function navigate({ page, session }: DriverParts, url: string) {
  try {
    await page.goto(url, { timeout: NAVIGATION_LIMIT_MS });
  } catch (error) {
    // Other failures, such as a host that is not found, go to the caller unchanged.
    if (!(error instanceof TimeoutError)) throw error;
    // The browser holds back every other command while a navigation is under way.
    await session.send('Page.stopLoading');
    throw new Error(`Navigation to "${url}" timed out after ${NAVIGATION_LIMIT_MS / 1000}s`, { cause: error });
  }
  return { url: page.url(), title: await page.title().catch(() => '') };
}

async function click(
  { page, actions }: DriverParts,
  ref: string,
  options: { waitFor?: string; timeoutMs?: number } = {},
) {
  const timeout = waitLimit(options.timeoutMs);
  // Starts to listen before the click, or a quick navigation would be over unnoticed. Failure is
  // turned into false at once, so the promise cannot reject unhandled when the click itself
  // throws.
  const navigation =
    options.waitFor === 'navigation' &&
    page.waitForNavigation({ timeout, waitUntil: 'domcontentloaded' }).then(
      () => true,
      () => false,
    );
  const press = await actions.click(ref);
  if (navigation && !(await navigation)) {
    throw new Error(
      `Click navigation wait timed out after ${timeout}ms (no navigation event observed). Tip: retry with "click ${ref}" (no navigation wait), then use "wait url <pattern>" or "wait network-idle".`,
    );
  }
  // The wait begins after the press and has the whole limit again, whatever time the click took.
  if (options.waitFor === 'network-idle') await waitFor(page, { kind: 'network-idle', timeoutMs: timeout });
  return press;
}

async function poll(holds: () => unknown, timeoutMs: number, pollMs = 100): Promise<boolean> {
  // Tests before it looks at the clock, so even a limit of 0 gets one test. With a limit of 250
  // and a pause of 100 it tests at about 0, 100, 200 and 300, and then gives up.
  for (const end = Date.now() + timeoutMs; !(await holds()); await delay(pollMs)) if (Date.now() > end) return false;
  return true;
}

/**
 * Each makes the source of an expression for the page. The value has to come as a JSON literal,
 * quotes included, since it is put into the code as it is.
 */
const WAIT_TESTS = new Map([
  ['selector', (value: string) => `document.querySelector(${value}) !== null`],
  ['text', (value: string) => `document.body?.innerText.includes(${value})`],
  ['url', (value: string) => `location.href.includes(${value})`],
]);

async function waitFor(page: DriverPage, { kind, value, timeoutMs, pollMs = 100, idleMs = 700 }: WaitCondition) {
  const began = Date.now();
  const timeout = waitLimit(timeoutMs);
  const test = WAIT_TESTS.get(kind);
  if (!test && kind !== 'network-idle') throw new Error(`Unknown wait kind: ${kind}`);
  if (test && !value) throw new Error(`browser_wait ${kind} requires value`);
  // The page may be between two documents.
  const isMet = test
    ? await poll(() => page.evaluate(test(JSON.stringify(value))).catch(() => false), timeout, Math.max(25, pollMs))
    : await page.waitForNetworkIdle({ timeout, idleTime: Math.max(100, idleMs) }).then(
        () => true,
        () => false,
      );
  if (!isMet) throw new Error(`Wait timed out after ${timeout}ms (${kind})`);
  return { ok: true as const, kind, elapsedMs: Date.now() - began, detail: value ?? 'no request in flight' };
}

/** Sizing the window itself would bring a minimised one to the front. */
async function resize(page: DriverPage, width: number, height: number) {
  await page.setViewport({ width: clamp(Math.round(width), 320, 7680), height: clamp(Math.round(height), 240, 4320) });
  // Answers what the page reports, which may differ from what was asked for, as sizes outside the
  // limits are brought within them.
  const applied = await page.evaluate(readViewport);
  return { width: applied.width, height: applied.height };
}

async function detectChallenge(page: DriverPage): Promise<SecurityChallenge> {
  const signals = await page.evaluate(findChallengeSignals).catch((): string[] => []);
  if (signals.length === 0) return { detected: false, provider: 'none', signals };
  // The first signal names the provider. The page lists its cloudflare signs before the one from
  // the text, so a page with both counts as cloudflare.
  return { detected: true, provider: signals[0]!.startsWith('cloudflare') ? 'cloudflare' : 'unknown', signals };
}

/**
 * One path that fails rejects the whole upload. Whether the file exists is asked of the path that
 * the validation answers, while the message names the one that the caller gave.
 */
function checkUploads(paths: string[], workspaceId: string | null | undefined): Promise<string[]> {
  const check = async (path: string) => {
    const real = await validateFilePath(path, getWorkspaceAllowedDirs(workspaceId));
    if (!existsSync(real)) throw new Error(`File not found: ${path}`);
    return fileForModel(real);
  };
  return Promise.all(paths.map(check));
}
