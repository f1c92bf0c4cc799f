/*
 * Connects the start page of a browser window with the main process. The bridge is source text
 * that runs inside the page and puts `browserToolbar` on its global object; its requests carry the
 * window's id, taken from the page's own address. `serveToolbar` is the other end: it registers
 * one answer per request channel and passes the call on to the panes. Both ends agree through
 * TOOLBAR_CHANNELS, which is written into the text as JSON, because code that runs in the page
 * cannot reach the imports of this module.
 */
import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import type { BrowserLaunchRequest } from '@velto/shared/protocol/host';
import { routes } from '../../shared/routes.ts';
import { TOOLBAR_CHANNELS } from '../../shared/browser-toolbar.ts';
import type { Page } from '../shell/types.ts';

/** Runs before the start page, and before no page of another origin. */
export const TOOLBAR_BRIDGE = `(native) => {
  const channels = ${JSON.stringify(TOOLBAR_CHANNELS)};
  const instanceId = new URLSearchParams(location.search).get('instanceId') ?? '';
  const request = (channel) => (...args) => native.invoke(channel, instanceId, ...args);
  globalThis.browserToolbar = {
    instanceId,
    navigate: request(channels.NAVIGATE),
    goBack: request(channels.GO_BACK),
    goForward: request(channels.GO_FORWARD),
    reload: request(channels.RELOAD),
    stop: request(channels.STOP),
    setMenuGeometry: (open, height = 0) => native.invoke(channels.MENU_GEOMETRY, instanceId, open, height),
    hideWindow: request(channels.HIDE),
    closeWindowEntirely: request(channels.DESTROY),
    launch: request(channels.LAUNCH),
    onStateUpdate: (callback) => native.on(channels.STATE_UPDATE, callback),
    onThemeColor: (callback) => native.on(channels.THEME_COLOR, callback),
    onForceCloseMenu: (callback) => native.on(channels.FORCE_CLOSE_MENU, callback),
  };
}`;

interface Panes {
  page(id: string): Pick<PageOperations, 'navigate' | 'goBack' | 'goForward'>;
  reload(id: string): Promise<void>;
  stop(id: string): Promise<void>;
  setMenuOpen(id: string, isOpen: boolean): void;
  hide(id: string): Promise<void>;
  destroyInstance(id: string): void;
  launchFromStartPage(pageId: number, request: BrowserLaunchRequest): unknown;
}

/** Answers the start page of one window, about that window only. */
export function serveToolbar(page: Page, id: string, panes: Panes): void {
  const C = TOOLBAR_CHANNELS;
  const answers: Record<string, (...args: string[]) => unknown> = {
    [C.NAVIGATE]: (url) => panes.page(id).navigate(url),
    [C.GO_BACK]: () => panes.page(id).goBack(),
    [C.GO_FORWARD]: () => panes.page(id).goForward(),
    [C.RELOAD]: () => panes.reload(id),
    [C.STOP]: () => panes.stop(id),
    // The page sends a boolean, but arguments are turned into text on their way here, so true
    // arrives as 'true'.
    [C.MENU_GEOMETRY]: (open) => panes.setMenuOpen(id, open === 'true'),
    [C.HIDE]: () => panes.hide(id),
    [C.DESTROY]: () => panes.destroyInstance(id),
    // The launch is tied to the page that asked, by its own number, and not to the window's id.
    [C.LAUNCH]: (input, token) =>
      panes.launchFromStartPage(page.id, { route: routes.action.newSession({ input, send: true }), token }),
  };
  for (const [channel, answer] of Object.entries(answers)) {
    page.handle(channel, async (instanceId, ...args) => {
      // A request that names another window resolves to undefined, without an error. The result of
      // an answer is not passed back either, but its failure is, because it is awaited.
      if (instanceId === id) await answer(...args.map(String));
    });
  }
}
