import type { PageOperations, SendOperations } from '@velto/session-tools-core/browser-pane-fns';
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';

/** Session ids are unique only on one server, so a session is named together with its workspace. */
export interface PaneOwner {
  sessionId: string;
  workspaceId: string | null;
}

/** The browser windows as one session sees them: those of its workspace, on this machine or on a client's. */
export interface BrowserPanes extends SendOperations {
  hasDisplay(): Promise<boolean>;
  /** The one that was used last comes first. */
  listInstances(): Promise<BrowserInstanceInfo[]>;
  /** The session's window; else one of the workspace that nobody has used; else a new one. */
  createForSession(options?: { show?: boolean }): Promise<string>;
  bindSession(id: string): Promise<void>;
  focus(id: string): Promise<void>;
  hide(id: string): Promise<void>;
  destroyInstance(id: string): Promise<void>;
  setAgentControl(): Promise<void>;
  clearAgentControl(): Promise<void>;
  clearAgentControlForInstance(id: string): Promise<{ released: boolean; reason?: string }>;
  /** The windows stay, become manual and keep their owner. */
  unbindAllForSession(): Promise<void>;
  destroyForSession(): Promise<void>;
  page(id: string): PageOperations;
}

export interface BrowserPaneHost {
  panesOf(owner: PaneOwner): BrowserPanes;
}

type WindowOperation = Exclude<keyof BrowserPanes, 'page'>;

export const WINDOW_OPERATIONS = [
  'hasDisplay',
  'listInstances',
  'createForSession',
  'bindSession',
  'focus',
  'hide',
  'destroyInstance',
  'setAgentControl',
  'clearAgentControl',
  'clearAgentControlForInstance',
  'unbindAllForSession',
  'destroyForSession',
  'pendingSends',
  'answerSends',
  'allowNextAct',
] as const satisfies WindowOperation[];

const PAGE_OPERATION_TABLE: Record<keyof PageOperations, true> = {
  navigate: true,
  goBack: true,
  goForward: true,
  waitFor: true,
  windowResize: true,
  getAccessibilitySnapshot: true,
  describeElement: true,
  evaluate: true,
  runScript: true,
  screenshot: true,
  screenshotRegion: true,
  getConsoleLogs: true,
  getNetworkLogs: true,
  getDownloads: true,
  detectSecurityChallenge: true,
  clickElement: true,
  clickAtCoordinates: true,
  drag: true,
  fillElement: true,
  typeText: true,
  selectOption: true,
  uploadFile: true,
  scroll: true,
  sendKey: true,
  setClipboard: true,
  getClipboard: true,
};

export const PAGE_OPERATIONS = Object.keys(PAGE_OPERATION_TABLE) as (keyof PageOperations)[];

/** Page operations that all go through one function. */
export function routePageOperations(
  run: (name: keyof PageOperations, args: unknown[]) => Promise<unknown>,
): PageOperations {
  const entries = PAGE_OPERATIONS.map((name) => [name, (...args: unknown[]) => run(name, args)]);
  return Object.fromEntries(entries) as PageOperations;
}

export const callPageOperation = (
  page: PageOperations,
  name: keyof PageOperations,
  args: unknown[],
): Promise<unknown> => (page[name] as (...values: unknown[]) => Promise<unknown>)(...args);

export const isCapture = (name: string): boolean => name === 'screenshot' || name === 'screenshotRegion';

/** Why a session may not close, hide or release a window. */
export function findOwnershipProblem(
  { id, boundSessionId, ownerSessionId }: BrowserInstanceInfo,
  sessionId: string,
): string | undefined {
  if (boundSessionId)
    return boundSessionId === sessionId ? undefined : `Browser window "${id}" is locked to session ${boundSessionId}.`;
  if (!ownerSessionId || ownerSessionId === sessionId) return undefined;
  return `Browser window "${id}" is currently owned by session ${ownerSessionId}.`;
}
