/*
 * Gives the arguments and the answer of requests on updates, badges, the menu, terminals, voice
 * and browser panes, keyed by channel string. Answers are written as plain values, not as
 * promises. For a terminal the caller chooses the id and passes it to 'terminal:create'; a browser
 * pane's id is the answer of 'browser-pane:create'. Later calls name the terminal or pane by that
 * id.
 */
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

/**
 * 'terminal:write' answers nothing: output arrives as the push 'terminal:data', which carries the
 * terminal's id so that a listener can tell several apart.
 */
export interface ApplicationContract {
  'update:check': () => UpdateInfo;
  'update:getInfo': () => UpdateInfo;
  'update:install': Act;
  'update:dismiss': (version: string) => void;
  'update:getDismissed': () => string | null | undefined;

  'badge:refresh': Act;
  'badge:setIcon': (iconDataUrl: string) => void;
  'notification:show': (title: string, body: string, workspaceId: string, sessionId: string, route?: string) => void;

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
  'terminal:isBusy': (id: string) => boolean;
  'terminal:kill': (id: string) => void;
  'voice:transcribe': (recording: Uint8Array, mimeType: string, language?: string) => VoiceTranscript;

  'browser-pane:create': (idOrOptions?: string | BrowserPaneCreateOptions) => string;
  'browser-pane:list': () => BrowserInstanceInfo[];
  'browser-pane:focus': (id: string) => void;
  'browser-pane:destroy': (id: string) => void;
  'browser-pane:launch': (request: BrowserLaunchRequest) => BrowserLaunchResult;
}
