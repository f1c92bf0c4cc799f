import type {
  BrowserPage,
  BrowserScreenshot,
  BrowserSnapshot,
  ScreenshotOptions,
  ScrollDirection,
} from '@velto/session-tools-core/browser-pane-fns';
import type {
  BrowserInstanceInfo,
  BrowserLaunchRequest,
  BrowserLaunchResult,
  BrowserPaneCreateOptions,
  TerminalCreateResult,
  TerminalOptions,
  UpdateInfo,
  VoiceTranscript,
} from '../host.ts';

type Act = () => void;

export interface ApplicationContract {
  'update:check': () => UpdateInfo;
  'update:getInfo': () => UpdateInfo;
  'update:install': Act;
  'update:dismiss': (version: string) => void;
  'update:getDismissed': () => string | null | undefined;

  'badge:refresh': Act;
  'badge:setIcon': (iconDataUrl: string) => void;
  'notification:show': (title: string, body: string, workspaceId: string, sessionId: string, route?: string) => void;
  'notification:getEnabled': () => boolean;
  'notification:setEnabled': (enabled: boolean) => void;

  'menu:undo': Act;
  'menu:redo': Act;
  'menu:cut': Act;
  'menu:copy': Act;
  'menu:paste': Act;
  'menu:selectAll': Act;
  'menu:zoomIn': Act;
  'menu:zoomOut': Act;
  'menu:zoomReset': Act;
  'menu:minimize': Act;
  'menu:forceReload': Act;
  'menu:maximize': Act;
  'menu:newWindow': Act;
  'menu:quit': Act;
  'menu:toggleDevTools': Act;

  'terminal:create': (id: string, options?: TerminalOptions) => TerminalCreateResult;
  'terminal:write': (id: string, data: string) => void;
  'terminal:resize': (id: string, cols: number, rows: number) => void;
  'terminal:kill': (id: string) => void;
  'voice:transcribe': (recording: Uint8Array, mimeType: string, language?: string) => VoiceTranscript;

  'browser-pane:create': (idOrOptions?: string | BrowserPaneCreateOptions) => string;
  'browser-pane:list': () => BrowserInstanceInfo[];
  'browser-pane:focus': (id: string) => void;
  'browser-pane:destroy': (id: string) => void;
  'browser-pane:navigate': (id: string, url: string) => BrowserPage;
  'browser-pane:goBack': (id: string) => void;
  'browser-pane:goForward': (id: string) => void;
  'browser-pane:reload': (id: string) => void;
  'browser-pane:stop': (id: string) => void;
  'browser-pane:snapshot': (id: string) => BrowserSnapshot;
  'browser-pane:click': (id: string, ref: string) => void;
  'browser-pane:fill': (id: string, ref: string, value: string) => void;
  'browser-pane:select': (id: string, ref: string, value: string) => void;
  'browser-pane:screenshot': (
    id: string,
    options?: ScreenshotOptions,
  ) => Omit<BrowserScreenshot, 'imageBuffer'> & { base64: string };
  'browser-pane:evaluate': (id: string, expression: string) => unknown;
  'browser-pane:scroll': (id: string, direction: ScrollDirection, amount?: number) => void;
  'browser-pane:launch': (request: BrowserLaunchRequest) => BrowserLaunchResult;
}
