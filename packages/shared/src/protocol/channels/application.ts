/*
 * Holds the wire strings for the window, the system around it, updates, badges, notifications and
 * the menu. The groups are spread into `RPC_CHANNELS`, and the strings marked as pushed are also
 * keys of `BroadcastEventMap`, which gives their arguments. The requests on updates, badges,
 * notifications and the menu have their signatures in `ApplicationContract`, apart from those that
 * `channelsOfSwitches` adds.
 */
import { channelsOfSwitches } from './of-switches.ts';

/**
 * `as const` keeps each string as its own literal type, without which `RpcChannel` would widen to
 * plain `string`. In `notification` the generated switch channels are spread first, so a constant
 * written below them wins if both have the same name. The `menu` group runs both ways: 'menu:undo'
 * is a request, while 'menu:newChat' is pushed to the window.
 */
export const APPLICATION_CHANNELS = {
  window: {
    GET_WORKSPACE: 'window:getWorkspace',
    GET_MODE: 'window:getMode',
    SWITCH_WORKSPACE: 'window:switchWorkspace',
    OPEN_WORKSPACE: 'window:openWorkspace',
    OPEN_SESSION_IN_NEW_WINDOW: 'window:openSessionInNewWindow',
    CLOSE: 'window:close',
    CONFIRM_CLOSE: 'window:confirmClose',
    CANCEL_CLOSE: 'window:cancelClose',
    ANSWER_LEAVING: 'window:answerLeaving',
    SET_TRAFFIC_LIGHTS: 'window:setTrafficLights',
    GET_FOCUS_STATE: 'window:getFocusState',
    IS_DRAWING: 'window:isDrawing',
    DRAW_ANEW: 'window:drawAnew',
    // pushed
    CLOSE_REQUESTED: 'window:closeRequested',
    FOCUS_STATE: 'window:focusState',
  },
  system: {
    VERSIONS: 'system:versions',
    HOME_DIR: 'system:homeDir',
    IS_DEBUG_MODE: 'system:isDebugMode',
  },
  shell: {
    OPEN_URL: 'shell:openUrl',
    OPEN_FILE: 'shell:openFile',
    SHOW_IN_FOLDER: 'shell:showInFolder',
  },
  gitbash: {
    CHECK: 'gitbash:check',
    BROWSE: 'gitbash:browse',
    SET_PATH: 'gitbash:setPath',
  },
  debug: {
    LOG: 'debug:log',
  },
  releaseNotes: {
    GET: 'releaseNotes:get',
    GET_LATEST_VERSION: 'releaseNotes:getLatestVersion',
  },
  deeplink: {
    // pushed
    NAVIGATE: 'deeplink:navigate',
  },
  update: {
    CHECK: 'update:check',
    GET_INFO: 'update:getInfo',
    INSTALL: 'update:install',
    DISMISS: 'update:dismiss',
    GET_DISMISSED: 'update:getDismissed',
    // pushed
    AVAILABLE: 'update:available',
    DOWNLOAD_PROGRESS: 'update:downloadProgress',
  },
  badge: {
    REFRESH: 'badge:refresh',
    SET_ICON: 'badge:setIcon',
    // pushed
    DRAW: 'badge:draw',
    DRAW_WINDOWS: 'badge:drawWindows',
  },
  notification: {
    ...channelsOfSwitches('notification'),
    SHOW: 'notification:show',
    // pushed
    NAVIGATE: 'notification:navigate',
  },
  menu: {
    UNDO: 'menu:undo',
    REDO: 'menu:redo',
    CUT: 'menu:cut',
    COPY: 'menu:copy',
    PASTE: 'menu:paste',
    SELECT_ALL: 'menu:selectAll',
    ZOOM_IN: 'menu:zoomIn',
    ZOOM_OUT: 'menu:zoomOut',
    ZOOM_RESET: 'menu:zoomReset',
    MINIMIZE: 'menu:minimize',
    FORCE_RELOAD: 'menu:forceReload',
    MAXIMIZE: 'menu:maximize',
    NEW_WINDOW: 'menu:newWindow',
    QUIT: 'menu:quit',
    TOGGLE_DEV_TOOLS: 'menu:toggleDevTools',
    // pushed
    NEW_CHAT: 'menu:newChat',
    OPEN_SETTINGS: 'menu:openSettings',
    KEYBOARD_SHORTCUTS: 'menu:keyboardShortcuts',
    TOGGLE_FOCUS_MODE: 'menu:toggleFocusMode',
    TOGGLE_SIDEBAR: 'menu:toggleSidebar',
  },
} as const;
