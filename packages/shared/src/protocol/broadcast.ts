/**
 * What each push carries, in order. The server's `pushTyped` and the window's listeners read this table,
 * so a push without a row, or with other arguments, does not compile.
 */
export interface BroadcastEventMap {
  'server:shuttingDown': [notice: { reason: 'shutdown'; graceMs: number; timestamp: number }];

  'sessions:event': [event: unknown];
  'sessions:filesChanged': [sessionId: string];
  'sessions:screenshotTaken': [
    workspaceId: string,
    sessionId: string,
    shot: { path: string; filename: string; takenAt: number },
  ];
  'sessions:unreadSummaryChanged': [summary: unknown];

  'labels:changed': [workspaceId: string];
  'statuses:changed': [workspaceId: string];
  'automations:changed': [];
  'colleagues:changed': [workspaceId: string];
  'flows:changed': [workspaceId: string];
  'flows:runUpdated': [workspaceId: string, update: { snapshot: unknown }];
  'sources:changed': [workspaceId: string, sources: unknown[]];
  'skills:changed': [workspaceId: string, skills: unknown[]];
  'folders:changed': [workspaceId: string, folders: unknown[]];
  'projectFolders:changed': [workspaceId: string, folders: unknown[]];
  'projects:changed': [workspaceId: string, projects: unknown[]];
  'entityFolders:changed': [workspaceId: string, kind: string, folders: unknown[]];
  'permissions:defaultsChanged': [];
  'llmConnections:changed': [];
  'llmConnections:piOAuthDeviceCode': [code: unknown];
  'llmConnections:copilotDeviceCode': [code: unknown];
  'tasks:generated': [workspaceId: string, result: unknown];

  'air:activeNodesChanged': [nodes: unknown];
  'air:blockUpdated': [update: unknown];
  'air:canvasUpdated': [update: unknown];
  'air:canvasAssetsUpdated': [update: unknown];

  'messaging:bindingChanged': [workspaceId: string];
  'messaging:pendingChanged': [workspaceId: string];
  'messaging:platformStatus': [workspaceId: string, platform: string, status: unknown];
  'messaging:waUiEvent': [message: { workspaceId: string; event: unknown }];

  'theme:preferencesChanged': [preferences: unknown];
  'theme:workspaceThemeChanged': [change: { workspaceId: string; themeId: string | null }];
  'theme:systemChanged': [isDark: boolean];
  'theme:appChanged': [theme: unknown];

  'window:focusState': [isFocused: boolean];
  'window:closeRequested': [request: { source: 'window-button' | 'keyboard-shortcut' | 'unknown' }];
  'deeplink:navigate': [navigation: unknown];
  'notification:navigate': [target: { workspaceId: string; sessionId: string; route?: string }];
  'badge:draw': [badge: { count: number; iconDataUrl: string }];
  'badge:drawWindows': [badge: { count: number }];
  'update:available': [info: unknown];
  /** A whole number from 0 to 100. */
  'update:downloadProgress': [percent: number];

  'terminal:data': [output: { id: string; data: string }];
  'terminal:exit': [exit: { id: string; exitCode: number; signal?: number }];
  'browser-pane:stateChanged': [state: unknown];
  'browser-pane:removed': [id: string];
  'browser-pane:interacted': [id: string];

  'menu:newChat': [];
  'menu:openSettings': [];
  'menu:keyboardShortcuts': [];
  'menu:toggleFocusMode': [];
  'menu:toggleSidebar': [];
}

export type BroadcastChannel = keyof BroadcastEventMap;
