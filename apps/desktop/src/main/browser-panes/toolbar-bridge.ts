import { routes } from '../../shared/routes.ts';
import { TOOLBAR_CHANNELS } from '../../shared/browser-toolbar.ts';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';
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

/** Answers the start page of one window, about that window only. */
export function serveToolbar(page: Page, id: string, manager: BrowserPaneManager): void {
  const C = TOOLBAR_CHANNELS;
  const answers: Record<string, (...args: string[]) => unknown> = {
    [C.NAVIGATE]: (url) => manager.page(id).navigate(url),
    [C.GO_BACK]: () => manager.page(id).goBack(),
    [C.GO_FORWARD]: () => manager.page(id).goForward(),
    [C.RELOAD]: () => manager.reload(id),
    [C.STOP]: () => manager.stop(id),
    [C.MENU_GEOMETRY]: (open) => manager.setMenuOpen(id, open === 'true'),
    [C.HIDE]: () => manager.hide(id),
    [C.DESTROY]: () => manager.destroyInstance(id),
    [C.LAUNCH]: (input, token) =>
      manager.launchFromStartPage(page.id, { route: routes.action.newSession({ input, send: true }), token }),
  };
  for (const [channel, answer] of Object.entries(answers)) {
    page.handle(channel, async (instanceId, ...args) => {
      if (instanceId === id) await answer(...args.map(String));
    });
  }
}
