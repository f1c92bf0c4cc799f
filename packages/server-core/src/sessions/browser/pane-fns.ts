/*
 * Turns the browser tool calls of one session into operations on the windows it can see. Page
 * operations run through a single route that first gets a window for the session, while release,
 * close, hide and focus look one up by id or by its tie to the session. The lifecycle functions
 * answer with a noop and a reason when they may not act, whereas focus and page operations throw.
 * The id of the window last worked in lives in the closure of `createBrowserPaneFns` and tells a
 * window that has gone from one that was never opened.
 */
import type {
  BrowserLifecycleResult,
  BrowserPaneFns,
  BrowserScreenshot,
} from '@velto/session-tools-core/browser-pane-fns';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { sessionLogger } from '../runtime-hooks.ts';
import { type BrowserPanes, callPageOperation, findOwnershipProblem, isCapture, routePageOperations } from './types.ts';

const notFound = (id: string) => `Browser window "${id}" not found. Use "windows" to list available windows.`;

/**
 * A requested id is matched alone, so a mistyped one never falls back to another window. Without
 * an id, a bound window wins over an owned one: if the session owns A and is bound to B, it gets B
 * even when A is listed first.
 */
async function findWindow(panes: BrowserPanes, sessionId: string, requested?: string) {
  const all = await panes.listInstances();
  const target = requested
    ? all.find(({ id }) => id === requested)
    : (all.find(({ boundSessionId }) => boundSessionId === sessionId) ??
      all.find(({ ownerSessionId }) => ownerSessionId === sessionId));
  return { target, isEmpty: all.length === 0 };
}

function lifecycleFns(panes: BrowserPanes, sessionId: string) {
  /** `act` may answer why it changed nothing. */
  async function change(
    [command, action]: [string, BrowserLifecycleResult['action']],
    requested: string | undefined,
    act: (id: string) => Promise<string | void>,
  ): Promise<BrowserLifecycleResult> {
    // The checks below run from the general to the particular: no windows at all, an unknown id,
    // no window tied to the session, then ownership. Each gives its own reason, and `target` is
    // certain to be set once they are passed.
    const { target, isEmpty } = await findWindow(panes, sessionId, requested);
    const noop = (reason: string) => ({
      action: 'noop' as const,
      requestedInstanceId: requested,
      affectedIds: [],
      reason,
    });
    if (isEmpty) return noop('No browser windows are available. Use "open" first.');
    if (!target && requested) return noop(notFound(requested));
    if (!target)
      return noop(
        `No ${command} target is currently associated with this session. Use "windows", then "${command} <id>".`,
      );
    // `act` runs only when ownership allows it. A string from either of them ends as a noop, so no
    // id is reported as affected unless the window was really acted on.
    const problem = findOwnershipProblem(target, sessionId) ?? (await act(target.id));
    if (problem) return noop(problem);
    return { action, requestedInstanceId: requested, resolvedInstanceId: target.id, affectedIds: [target.id] };
  }

  async function releaseAll(): Promise<BrowserLifecycleResult> {
    // Taken before control is cleared, because the answer names the windows that were being driven
    // up to this call.
    const driven = (await panes.listInstances()).filter(
      (one) => one.agentControlActive && one.boundSessionId === sessionId,
    );
    await panes.clearAgentControl();
    const result = { requestedInstanceId: 'all', affectedIds: driven.map(({ id }) => id) };
    if (driven.length > 0) return { ...result, action: 'released' };
    return { ...result, action: 'noop', reason: 'No active overlay was found for this session.' };
  }

  const release = async (id: string) => (await panes.clearAgentControlForInstance(id)).reason;
  const log = (result: BrowserLifecycleResult) => {
    // The defaults serve the log line only; the caller gets the result as it was.
    const { requestedInstanceId: requested = 'auto', resolvedInstanceId: resolved, action, reason } = result;
    sessionLogger().info('[browser-pane] lifecycle', { sessionId, requested, resolved, action, reason });
    return result;
  };
  return {
    // Only release understands "all". Close and hide would look for a window with that id.
    releaseControl: (id?: string) =>
      (id === 'all' ? releaseAll() : change(['release', 'released'], id, release)).then(log),
    // The method is passed without its object, here and for hide, so an implementation of
    // `BrowserPanes` must not depend on `this`.
    closeWindow: (id?: string) => change(['close', 'closed'], id, panes.destroyInstance).then(log),
    hideWindow: (id?: string) => change(['hide', 'hidden'], id, panes.hide).then(log),
  };
}

/** Else the next command would quietly open an empty window, which the user has just been rid of. */
const CLOSED_BY_USER =
  'The user has closed the browser window. "navigate" opens another one, but ask first unless they have wanted it since.';

async function focusWindow(panes: BrowserPanes, sessionId: string, requested?: string) {
  const { target, isEmpty } = await findWindow(panes, sessionId, requested);
  if (isEmpty) throw new Error('No browser windows available to focus. Use "open" first.');
  if (!target && requested) throw new Error(notFound(requested));
  if (!target)
    throw new Error(
      'No browser window is currently bound to this session. Use "open --foreground" to create or reuse one.',
    );
  // Stricter checks are left to the lifecycle functions: a window that another session owns but
  // that is bound to nobody may be focused, and is then bound to this session.
  const problem = target.boundSessionId && findOwnershipProblem(target, sessionId);
  if (problem) throw new Error(problem);
  await panes.bindSession(target.id);
  await panes.focus(target.id);
  return { instanceId: target.id, title: target.title, url: target.url };
}

/** What the browser tool of one session calls. */
export function createBrowserPaneFns(
  panes: BrowserPanes,
  sessionId: string,
  onScreenshot: (shot: BrowserScreenshot) => void,
): BrowserPaneFns {
  // Set by page operations alone; opening a panel or focusing a window leaves it as it is.
  let lastId: string | undefined;
  const isClosed = async () => {
    // Any window tied to the session counts, not just the last one. If "a" was used last and is
    // gone but "b" is still bound, the session goes on without an error.
    const isOurs = ({ id, boundSessionId, ownerSessionId }: BrowserInstanceInfo) =>
      id === lastId || boundSessionId === sessionId || ownerSessionId === sessionId;
    return lastId !== undefined && !(await panes.listInstances()).some(isOurs);
  };
  const { getAccessibilitySnapshot, clickElement, detectSecurityChallenge, ...page } = routePageOperations(
    async (name, args) => {
      if (name !== 'navigate' && (await isClosed())) {
        // Forgetting the id makes the refusal come once: the same command sent again passes the
        // check and gets a window.
        lastId = undefined;
        throw new Error(CLOSED_BY_USER);
      }
      // Asked before every operation, which relies on getting the session's present window back
      // when it has one.
      lastId = await panes.createForSession();
      const result = await callPageOperation(panes.page(lastId), name, args);
      if (isCapture(name)) onScreenshot(result as BrowserScreenshot);
      return result;
    },
  );
  const lifecycle = lifecycleFns(panes, sessionId);
  return {
    ...page,
    ...lifecycle,
    // Replaces the spread `closeWindow`. Without the reset, the next page command would blame the
    // user for a window that the agent closed itself.
    closeWindow(id) {
      lastId = undefined;
      return lifecycle.closeWindow(id);
    },
    snapshot: getAccessibilitySnapshot,
    click: clickElement,
    detectChallenge: detectSecurityChallenge,
    hasDisplay: panes.hasDisplay,
    pendingSends: panes.pendingSends,
    answerSends: panes.answerSends,
    allowNextAct: panes.allowNextAct,
    listWindows: panes.listInstances,
    openPanel: async ({ background } = {}) => ({ instanceId: await panes.createForSession({ show: !background }) }),
    focusWindow: (id) => focusWindow(panes, sessionId, id),
  };
}
