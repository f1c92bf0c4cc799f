/** The messages between a browser window's start page and the main process. */
export const TOOLBAR_CHANNELS = {
  NAVIGATE: 'browser-toolbar:navigate',
  GO_BACK: 'browser-toolbar:go-back',
  GO_FORWARD: 'browser-toolbar:go-forward',
  RELOAD: 'browser-toolbar:reload',
  STOP: 'browser-toolbar:stop',
  MENU_GEOMETRY: 'browser-toolbar:menu-geometry',
  FORCE_CLOSE_MENU: 'browser-toolbar:force-close-menu',
  HIDE: 'browser-toolbar:hide',
  DESTROY: 'browser-toolbar:destroy',
  LAUNCH: 'browser-toolbar:launch',
  STATE_UPDATE: 'browser-toolbar:state-update',
  THEME_COLOR: 'browser-toolbar:theme-color',
} as const;

export interface ToolbarState {
  url: string;
  title: string;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  themeColor?: string | null;
}

/** All that the start page gets: no token and no client API. */
export interface BrowserToolbarApi {
  instanceId: string;
  navigate(url: string): Promise<void>;
  goBack(): Promise<void>;
  goForward(): Promise<void>;
  reload(): Promise<void>;
  stop(): Promise<void>;
  setMenuGeometry(open: boolean, height?: number): Promise<void>;
  hideWindow(): Promise<void>;
  closeWindowEntirely(): Promise<void>;
  /** Starts a chat with the prompt; the same token again starts none. */
  launch(prompt: string, token: string): Promise<void>;
  onStateUpdate(callback: (state: ToolbarState) => void): () => void;
  onThemeColor(callback: (color: string | null) => void): () => void;
  onForceCloseMenu(callback: (push: { reason?: string }) => void): () => void;
}
