/*
 * Answers requests that concern the desktop app itself: updates, the application menu,
 * notifications and the badge. Most menu commands live in one table from channel to action, which
 * feeds both the declared channels and the registration loop. Such a command acts on the window
 * whose page sent it, found through the `webContentsId` of the request. Quitting and installing an
 * update first ask the window manager whether the app may quit.
 */
import type { HandlerDeps } from '@velto/server-core/handlers/deps';
import type { RequestContext, RpcServer } from '@velto/server-core/transport/types';
import {
  getDismissedUpdateVersion,
  getNotificationsEnabled,
  setDismissedUpdateVersion,
  setNotificationsEnabled,
} from '@velto/shared/config/settings';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { RequestChannel, RequestResult } from '@velto/shared/protocol/contract/index';
import type { NotificationService } from '../services/notifications.ts';
import type { UpdateService } from '../services/updates.ts';
import type { EditCommand, Page } from '../shell/types.ts';
import { resetZoom, SHORTCUTS, zoomIn, zoomOut } from '../windows/shortcuts.ts';
import type { WindowManager } from '../windows/window-manager.ts';

const { badge: BADGE, menu: MENU, notification: NOTIFICATION, update: UPDATE, window: WINDOW } = RPC_CHANNELS;

/**
 * Builds a table entry: `edit('undo')` is a function that still waits for its page.
 */
const edit = (command: EditCommand) => (page: Page) => page.edit(command);

/** What the application menu of a window asks of the window itself. */
const WINDOW_COMMANDS = {
  [MENU.MINIMIZE]: (page) => page.minimise(),
  // A toggle: a maximised window is restored, one in any other state is maximised.
  [MENU.MAXIMIZE]: (page) => page.maximise(page.state() !== 'maximised'),
  [MENU.ZOOM_IN]: zoomIn,
  [MENU.ZOOM_OUT]: zoomOut,
  [MENU.ZOOM_RESET]: resetZoom,
  [MENU.FORCE_RELOAD]: SHORTCUTS['force-reload'],
  [MENU.TOGGLE_DEV_TOOLS]: (page) => page.toggleDevTools(),
  [MENU.UNDO]: edit('undo'),
  [MENU.REDO]: edit('redo'),
  [MENU.CUT]: edit('cut'),
  [MENU.COPY]: edit('copy'),
  [MENU.PASTE]: edit('paste'),
  [MENU.SELECT_ALL]: edit('selectAll'),
} satisfies { [K in RequestChannel]?: (page: Page, windows: WindowManager) => RequestResult<K> };
/**
 * `Object.keys` yields plain strings, so the cast restores the exact keys for the lookup in the
 * loop below. A new table entry is thereby declared and registered without further changes.
 */
const WINDOW_CHANNELS = Object.keys(WINDOW_COMMANDS) as (keyof typeof WINDOW_COMMANDS)[];

export const GUI_HANDLED_CHANNELS: readonly string[] = [
  UPDATE.CHECK,
  UPDATE.GET_INFO,
  UPDATE.INSTALL,
  UPDATE.DISMISS,
  UPDATE.GET_DISMISSED,
  BADGE.REFRESH,
  BADGE.SET_ICON,
  WINDOW.GET_FOCUS_STATE,
  WINDOW.IS_DRAWING,
  WINDOW.DRAW_ANEW,
  NOTIFICATION.SHOW,
  NOTIFICATION.GET_ENABLED,
  NOTIFICATION.SET_ENABLED,
  MENU.QUIT,
  MENU.NEW_WINDOW,
  ...WINDOW_CHANNELS,
];

/** Updates, menu commands, notifications and badge: what acts on this desktop itself. */
export function registerSystemGuiHandlers(
  server: RpcServer,
  deps: HandlerDeps,
  windows: WindowManager,
  notifications: NotificationService,
  updates: UpdateService,
): void {
  registerUpdates(server, updates, windows);
  registerMenu(server, deps, windows);

  // The protocol sends null for a missing route, while the service takes undefined.
  server.handle(NOTIFICATION.SHOW, (_context, title, body, workspaceId, sessionId, route) =>
    notifications.show(title, body, { workspaceId, sessionId, route: route ?? undefined }),
  );
  server.handle(NOTIFICATION.GET_ENABLED, () => getNotificationsEnabled());
  server.handle(NOTIFICATION.SET_ENABLED, (_context, enabled) => {
    setNotificationsEnabled(enabled);
    // Switching off ends here; only switching on confirms itself with a notification.
    if (!enabled) return;
    const [title, body] = [i18n.t('notifications.enabledTitle'), i18n.t('notifications.enabledBody')];
    notifications.show(title, body, { workspaceId: '', sessionId: '' });
  });

  server.handle(BADGE.REFRESH, async () => {
    // The count is complete only once the sessions are loaded. A failed start is ignored here, so
    // the window still gets its badge.
    await deps.sessionManager.waitForInit().catch(() => {});
    deps.sessionManager.refreshBadge();
    // The window that asks is new, whether or not the count is.
    notifications.announceBadge();
  });
  // A window that runs in a browser sets its icon itself.
  server.handle(BADGE.SET_ICON, () => {});
  server.handle(WINDOW.GET_FOCUS_STATE, () => notifications.isAnyWindowFocused());
}

function registerUpdates(server: RpcServer, updates: UpdateService, windows: WindowManager): void {
  server.handle(UPDATE.CHECK, () => updates.checkForUpdates({ isAsked: true }));
  server.handle(UPDATE.GET_INFO, () => updates.getUpdateInfo());
  server.handle(UPDATE.INSTALL, async () => {
    // The question comes before the installation. If the answer is no, nothing is installed and
    // the request still ends normally.
    if (await windows.mayQuit()) await updates.installUpdate();
  });
  server.handle(UPDATE.DISMISS, (_context, version) => setDismissedUpdateVersion(version));
  server.handle(UPDATE.GET_DISMISSED, () => getDismissedUpdateVersion());
}

function registerMenu(server: RpcServer, { platform }: HandlerDeps, windows: WindowManager): void {
  server.handle(MENU.QUIT, async () => {
    // `quit` is optional on a platform; where it is absent, an agreed quit does nothing.
    if (await windows.mayQuit()) platform.quit?.();
  });
  server.handle(MENU.NEW_WINDOW, async ({ workspaceId, webContentsId }) => {
    // Compared with undefined, not tested for truth, so that an id of 0 would still count as a
    // window.
    const ofWindow = webContentsId === undefined ? null : windows.getWorkspaceForWindow(webContentsId);
    // The workspace named by the request goes first, then the one its window shows. With neither,
    // no window opens.
    const wanted = workspaceId || ofWindow;
    if (wanted) await windows.createWindow({ workspaceId: wanted });
  });
  // Looked up for each request, since a window can close in between. Null stands for a request
  // that came from no window, such as one from a browser.
  const pageOf = ({ webContentsId }: RequestContext) =>
    webContentsId === undefined ? null : windows.getWindowByWebContentsId(webContentsId);
  // A request without a window gets false here and true from the next handler, so neither fails
  // for such a caller.
  server.handle(WINDOW.IS_DRAWING, (context) => pageOf(context)?.isDrawing() ?? false);
  server.handle(WINDOW.DRAW_ANEW, (context) => pageOf(context)?.drawAnew() ?? true);
  for (const channel of WINDOW_CHANNELS) {
    server.handle(channel, (context) => {
      const page = pageOf(context);
      // The command is skipped without an error when its window is gone. Its result is not sent
      // back either.
      if (page) WINDOW_COMMANDS[channel](page, windows);
    });
  }
}
