/*
 * Gives each session its browser callbacks and follows its use of the tool from the first call
 * until the session is forgotten. Every path asks `#panesOf` for the windows, which come from the
 * local host if there is one and otherwise from a client of the server. Overlay, release and
 * cleanup calls are not awaited; their failures are only logged, so a window out of reach does not
 * stop a turn. The module also stores and announces screenshots, remembers refused sends and finds
 * the signed-in marker of a browser source.
 */
import { basename } from 'node:path';
import type { BrowserScreenshot } from '@velto/session-tools-core/browser-pane-fns';
import { isCanonicalBrowserToolName } from '@velto/session-tools-core/browser-tool-names';
import type { SessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { BrowserActionInfo } from '@velto/shared/permissions/permission-request';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { saveSessionScreenshot } from '@velto/shared/sessions/screenshots';
import { loadSourceConfig } from '@velto/shared/sources/storage';
import type { Ground } from '../ground.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { createBrowserPaneFns } from './pane-fns.ts';
import { createRemotePanes, type PaneServer } from './remote-panes.ts';
import type { BrowserPaneHost, BrowserPanes } from './types.ts';

/**
 * The empty string stands for a command without any verb.
 */
const VERBS_WITHOUT_OVERLAY = ['', 'help', '--help', '-h', 'open', 'release', 'close', 'hide', 'windows'];

export function shouldActivateBrowserOverlay(toolName: string, input: { command?: unknown } | undefined): boolean {
  if (!isCanonicalBrowserToolName(toolName) || typeof input?.command !== 'string') return false;
  // Trimming comes first, as a leading space would make the first piece empty. "  Open
  // --foreground" gives "open", so no overlay is shown, while "click e5" gives "click" and
  // activates it.
  const [verb = ''] = input.command.trim().toLowerCase().split(/\s+/, 1);
  return !VERBS_WITHOUT_OVERLAY.includes(verb);
}

const logFailure = (error: unknown) => sessionLogger().warn('A browser window could not be reached:', error);

/** Connects sessions with browser windows: this host's own, or those of a client. */
export class SessionBrowser {
  readonly #engine: Ground;
  /**
   * The same map goes into every set of remote panes, so a client chosen during one call is still
   * the choice for the next, although the panes are made anew.
   */
  readonly #pinnedClients = new Map<string, string>();
  /** Sessions that have called the tool; the others have nothing to give back, and no client need hear of them. */
  readonly #users = new Set<string>();
  /**
   * Looked up whenever panes are needed, so it can be set after construction. It takes precedence
   * over `server`.
   */
  host: BrowserPaneHost | undefined;
  /** Without a host of its own the engine asks this server's clients for their windows. */
  server: PaneServer | undefined;

  constructor(engine: Ground) {
    this.#engine = engine;
  }

  pinClient(sessionId: string, clientId: string): void {
    this.#pinnedClients.set(sessionId, clientId);
  }

  toolCallbacks(session: ManagedSession): SessionScopedToolCallbacks {
    // With neither a host nor a server there are no callbacks at all. Otherwise these panes stay
    // with the callbacks, also if the host is changed later.
    const panes = this.#panesOf(session);
    if (!panes) return {};
    return {
      browserPaneFns: createBrowserPaneFns(panes, session.id, (shot) => this.#announceScreenshot(session, shot)),
      confirmBrowserActionFn: askOncePerMessage(session),
      getBrowserSignedInMarker: () => findSignedInMarker(session, panes),
    };
  }

  toolStarted(session: ManagedSession, toolName: string, input: Record<string, unknown>): void {
    // Noted for every verb, also those without an overlay: "open" leaves a window behind that has
    // to be given back.
    if (isCanonicalBrowserToolName(toolName)) this.#users.add(session.id);
    if (shouldActivateBrowserOverlay(toolName, input)) this.#panesOf(session)?.setAgentControl().catch(logFailure);
  }

  /** The windows stay locked to a session whose next turn follows at once. */
  release(session: ManagedSession, { keepLock = false } = {}): void {
    if (!this.#users.has(session.id)) return;
    const panes = this.#panesOf(session);
    (keepLock ? panes?.clearAgentControl() : panes?.unbindAllForSession())?.catch(logFailure);
  }

  forget(session: ManagedSession): void {
    // The set is asked first so that the entry is removed in either case. With a local host,
    // windows are destroyed even for a session that never called the tool.
    if (this.#users.delete(session.id) || this.host) this.#panesOf(session)?.destroyForSession().catch(logFailure);
    // Must come after the destroy call, which picks its client from this map before its first
    // wait. Removed earlier, the pin would be replaced by the first capable client, perhaps not
    // the one with the windows.
    this.#pinnedClients.delete(session.id);
  }

  #panesOf({ id: sessionId, workspace }: ManagedSession): BrowserPanes | undefined {
    const owner = { sessionId, workspaceId: workspace.id };
    if (this.host) return this.host.panesOf(owner);
    return this.server && createRemotePanes({ ...owner, server: this.server, pinnedClients: this.#pinnedClients });
  }

  #announceScreenshot({ id, workspace }: ManagedSession, { imageBuffer, imageFormat }: BrowserScreenshot): void {
    const path = saveSessionScreenshot(workspace.rootPath, id, imageBuffer, imageFormat);
    if (!path) return;
    const shot = { path, filename: basename(path), takenAt: Date.now() };
    this.#engine.events.push(RPC_CHANNELS.sessions.SCREENSHOT_TAKEN, workspace.id, workspace.id, id, shot);
  }
}

/** Pages send again what was refused: a no holds for its address until the user writes once more. */
function askOncePerMessage(session: ManagedSession): (action: BrowserActionInfo) => Promise<boolean> {
  const declined = new Map<string, string | undefined>();
  return async (action) => {
    // Read before the question is put. If the user writes while it is open, a no is stored under
    // the older message and the next send asks again.
    const messageId = session.messages.findLast(({ role }) => role === 'user')?.id;
    const isSend = action.action === 'send';
    // `has` is needed because `get` gives undefined for an unknown label too, which would equal
    // the id of a session without user messages and refuse unasked.
    if (isSend && declined.has(action.label) && declined.get(action.label) === messageId) return false;
    // Without an agent that can ask, the answer is no.
    const isAllowed = (await session.agent?.requestBrowserActionConfirmation?.(action)) ?? false;
    // Only refusals are kept: an allowed send is asked about again the next time.
    if (isSend && !isAllowed) declined.set(action.label, messageId);
    return isAllowed;
  };
}

/** Only on a connector's own site: anywhere else its marker is missing, and every click would be stopped. */
async function findSignedInMarker(session: ManagedSession, panes: BrowserPanes): Promise<string | undefined> {
  const sites = (session.enabledSourceSlugs ?? [])
    .map((slug) => loadSourceConfig(session.workspace.rootPath, slug))
    .flatMap((config) => (config?.type === 'browser' && config.enabled !== false && config.browser) || []);
  // Leaves before the windows are listed, which for remote panes is a call to a client.
  if (sites.length === 0) return undefined;
  const current = (await panes.listInstances()).find(({ boundSessionId }) => boundSessionId === session.id);
  const host = URL.parse(current?.url ?? '')?.host;
  return host ? sites.find(({ startUrl }) => URL.parse(startUrl)?.host === host)?.signedInMarker : undefined;
}
