/*
 * Lists the operations and events of the application itself for a window's API: updates, badge,
 * notifications, menu, terminals, voice and browser panes. `invoke` ties a call's signature to a
 * channel, and `listener` marks a channel to subscribe to. The table holds no logic.
 * `buildClientApi` makes functions from a map of this shape: it sends the arguments of an `invoke`
 * entry in the order given, and registers the callback of a `listener` entry.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type {
  BrowserInstanceInfo,
  BrowserLaunchRequest,
  BrowserLaunchResult,
  BrowserPaneCreateOptions,
  TerminalCreateResult,
  TerminalOptions,
  UpdateInfo,
  VoiceTranscript,
} from '@velto/shared/protocol/host';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * For calls that take no arguments and give nothing back, such as the menu commands.
 */
type Act = () => void;

/**
 * A key with a dot lands in a namespace, so `'browserPane.create'` is called as
 * `api.browserPane.create(...)`. `satisfies` checks the entries yet keeps the exact keys and
 * signatures, which a `ChannelMap` annotation would widen; `ApiOf` works from them.
 * `createTerminal` takes the terminal's id from the caller, and writing, resizing and killing go
 * by id too. A channel that only pushes has to be a `listener`, or the coverage test asks for a
 * handler.
 */
export const application = {
  checkForUpdates: invoke<() => UpdateInfo>(C.update.CHECK),
  getUpdateInfo: invoke<() => UpdateInfo>(C.update.GET_INFO),
  installUpdate: invoke<Act>(C.update.INSTALL),
  dismissUpdate: invoke<(version: string) => void>(C.update.DISMISS),
  getDismissedUpdateVersion: invoke<() => string | null | undefined>(C.update.GET_DISMISSED),
  onUpdateAvailable: listener(C.update.AVAILABLE),
  onUpdateDownloadProgress: listener(C.update.DOWNLOAD_PROGRESS),

  refreshBadge: invoke<Act>(C.badge.REFRESH),
  setDockIconWithBadge: invoke<(iconDataUrl: string) => void>(C.badge.SET_ICON),
  onBadgeDraw: listener(C.badge.DRAW),
  onBadgeDrawWindows: listener(C.badge.DRAW_WINDOWS),
  showNotification: invoke<
    (title: string, body: string, workspaceId: string, sessionId: string, route?: string) => void
  >(C.notification.SHOW),
  getNotificationsEnabled: invoke<() => boolean>(C.notification.GET_ENABLED),
  setNotificationsEnabled: invoke<(enabled: boolean) => void>(C.notification.SET_ENABLED),
  onNotificationNavigate: listener(C.notification.NAVIGATE),

  menuUndo: invoke<Act>(C.menu.UNDO),
  menuRedo: invoke<Act>(C.menu.REDO),
  menuCut: invoke<Act>(C.menu.CUT),
  menuCopy: invoke<Act>(C.menu.COPY),
  menuPaste: invoke<Act>(C.menu.PASTE),
  menuSelectAll: invoke<Act>(C.menu.SELECT_ALL),
  menuZoomIn: invoke<Act>(C.menu.ZOOM_IN),
  menuZoomOut: invoke<Act>(C.menu.ZOOM_OUT),
  menuZoomReset: invoke<Act>(C.menu.ZOOM_RESET),
  menuMinimize: invoke<Act>(C.menu.MINIMIZE),
  menuMaximize: invoke<Act>(C.menu.MAXIMIZE),
  menuNewWindow: invoke<Act>(C.menu.NEW_WINDOW),
  menuQuit: invoke<Act>(C.menu.QUIT),
  menuToggleDevTools: invoke<Act>(C.menu.TOGGLE_DEV_TOOLS),
  onMenuNewChat: listener(C.menu.NEW_CHAT),
  onMenuOpenSettings: listener(C.menu.OPEN_SETTINGS),
  onMenuKeyboardShortcuts: listener(C.menu.KEYBOARD_SHORTCUTS),
  onMenuToggleFocusMode: listener(C.menu.TOGGLE_FOCUS_MODE),
  onMenuToggleSidebar: listener(C.menu.TOGGLE_SIDEBAR),

  createTerminal: invoke<(id: string, options: TerminalOptions) => TerminalCreateResult>(C.terminal.CREATE),
  writeTerminal: invoke<(id: string, data: string) => void>(C.terminal.WRITE),
  resizeTerminal: invoke<(id: string, cols: number, rows: number) => void>(C.terminal.RESIZE),
  killTerminal: invoke<(id: string) => void>(C.terminal.KILL),
  onTerminalData: listener(C.terminal.DATA),
  onTerminalExit: listener(C.terminal.EXIT),
  transcribeVoice: invoke<(recording: Uint8Array, mimeType: string, language?: string) => VoiceTranscript>(
    C.voice.TRANSCRIBE,
  ),

  'browserPane.create': invoke<(idOrOptions?: string | BrowserPaneCreateOptions) => string>(C.browserPane.CREATE),
  'browserPane.list': invoke<() => BrowserInstanceInfo[]>(C.browserPane.LIST),
  'browserPane.focus': invoke<(id: string) => void>(C.browserPane.FOCUS),
  'browserPane.destroy': invoke<(id: string) => void>(C.browserPane.DESTROY),
  'browserPane.emptyStateLaunch': invoke<(request: BrowserLaunchRequest) => BrowserLaunchResult>(C.browserPane.LAUNCH),
  'browserPane.onStateChanged': listener(C.browserPane.STATE_CHANGED),
  'browserPane.onRemoved': listener(C.browserPane.REMOVED),
  'browserPane.onInteracted': listener(C.browserPane.INTERACTED),
} satisfies ChannelMap;
