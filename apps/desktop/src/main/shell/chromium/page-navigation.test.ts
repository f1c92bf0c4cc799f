/*
 * Feeds recorded browser events to `PageNavigation` and checks when a stopped load makes it
 * navigate again.
 */
import { expect, it, vi } from 'vitest';
import { Emitter } from '../emitter.ts';
import type { Target } from './browser.ts';
import { PageNavigation } from './page-navigation.ts';

const URL = 'http://velto.localhost/index.html';
/**
 * Must return a promise, as the class calls `catch` on the result.
 */
const send = vi.fn(async () => undefined);
/**
 * The id equals the events' `frameId`; events of other frames would be passed over.
 */
const target = { id: 'page', send } as unknown as Target;
const started = { method: 'Page.frameStartedNavigating', params: { frameId: 'page', url: URL } };
const arrived = { method: 'Page.frameNavigated', params: { frame: { id: 'page', url: URL } } };
/**
 * An `unreachableUrl` counts the page as whole, so the stop that follows loads nothing.
 */
const failed = { method: 'Page.frameNavigated', params: { frame: { id: 'page', url: URL, unreachableUrl: URL } } };
const loaded = { method: 'Page.loadEventFired', params: {} };
const stopped = { method: 'Page.frameStoppedLoading', params: { frameId: 'page' } };

// In the second case the second `arrived` makes the page incomplete again, so the stop loads it
// anew. The reload case lacks that event, and the page stays whole.
it.each([
  ['a new window before its page has come', 'app', [started, stopped], true],
  ['a page that has come in part', 'app', [started, arrived, loaded, stopped, started, arrived, stopped], true],
  ['a reload that leaves the page as it is', 'app', [started, arrived, loaded, stopped, started, stopped], false],
  ['a whole page', 'app', [started, arrived, loaded, stopped], false],
  ["the browser's own page about a failure", 'app', [started, failed, stopped], false],
  ['a page of others', 'pane', [started, arrived, stopped], false],
] as const)('loads anew what the Escape key has stopped: %s', (_case, profile, events, isLoadedAnew) => {
  send.mockClear();
  const navigation = new PageNavigation(
    { url: URL, profile },
    'http://velto.localhost/start.html',
    new Emitter(vi.fn()),
  );
  for (const event of events) navigation.follow(target, event);
  // A first load also sends `Page.resetNavigationHistory`, which is not what is counted here.
  const loads = send.mock.calls.filter((call: unknown[]) => call[0] === 'Page.navigate');
  expect(loads).toEqual(isLoadedAnew ? [['Page.navigate', { url: URL }]] : []);
});
