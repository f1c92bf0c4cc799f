/*
 * Ties the name of a push to the list of arguments that travels with it, as types only, so nothing
 * here exists at run time. The keys are the literal channel strings, such as 'terminal:data',
 * which the channel tables hold under constants such as `DATA`; a string changed in one place has
 * to change in the other. Some rows bring the new value, as 'skills:changed' brings the list of
 * skills. Others, such as 'labels:changed', say only where something changed, and rows with an
 * empty list say only that it did, so a listener that needs the data has to get it another way.
 */
import type { MessagingPlatformRuntimeInfo, PlatformId, WhatsAppUiEvent } from './messaging.ts';
import type { ActiveAirNode, AirBlock, AirCanvas, CanvasAssetInfo } from '../air/types.ts';
import type { ThemeOverrides } from '../config/themes/theme.ts';
import type { EntityFolderKind, LoadedEntityFolder, LoadedFolder, LoadedProjectFolder } from '../folders/types.ts';
import type { LoadedProject } from '../projects/types.ts';
import type { LoadedSkill } from '../skills/types.ts';
import type { LoadedSource } from '../sources/types.ts';
import type { FlowRunUpdateDto } from './flows.ts';
import type {
  BrowserInstanceInfo,
  DeepLinkNavigation,
  NotificationTarget,
  UpdateInfo,
  WindowCloseRequest,
} from './host.ts';
import type { DeviceCodeNotice } from './llm-connections.ts';
import type { SessionEvent, SessionScreenshot, UnreadSummary } from './sessions.ts';
import type { TaskGenerateResult, TaskRunSnapshotDto } from './tasks.ts';

/**
 * What each push carries, in order. The server's `push` and the window's listeners read this table,
 * so a push without a row, or with other arguments, does not compile.
 */
export interface BroadcastEventMap {
  'server:shuttingDown': [notice: { reason: 'shutdown'; graceMs: number; timestamp: number }];

  'sessions:event': [event: SessionEvent];
  'sessions:filesChanged': [sessionId: string];
  'sessions:screenshotTaken': [workspaceId: string, sessionId: string, shot: SessionScreenshot];
  'sessions:unreadSummaryChanged': [summary: UnreadSummary];

  /** With the text when nothing else has changed: a draft's pasted files can be large, and don't travel again. */
  'drafts:changed': [sessionId: string, text?: string];
  /** The list, or a name, icon or address in it. */
  'workspaces:changed': [];
  'workspace:settingsChanged': [workspaceId: string];
  'labels:changed': [workspaceId: string];
  'statuses:changed': [workspaceId: string];
  'automations:changed': [];
  'colleagues:changed': [workspaceId: string];
  'flows:changed': [workspaceId: string];
  'flows:runUpdated': [workspaceId: string, update: FlowRunUpdateDto];
  'sources:changed': [workspaceId: string, sources: LoadedSource[]];
  'skills:changed': [workspaceId: string, skills: LoadedSkill[]];
  'folders:changed': [workspaceId: string, folders: LoadedFolder[]];
  'projectFolders:changed': [workspaceId: string, folders: LoadedProjectFolder[]];
  'projects:changed': [workspaceId: string, projects: LoadedProject[]];
  'entityFolders:changed': [workspaceId: string, kind: EntityFolderKind, folders: LoadedEntityFolder[]];
  'permissions:defaultsChanged': [];
  'preferences:changed': [];
  'llmConnections:changed': [];
  'llmConnections:piOAuthDeviceCode': [code: DeviceCodeNotice];
  'llmConnections:copilotDeviceCode': [code: DeviceCodeNotice];
  'tasks:generated': [workspaceId: string, result: TaskGenerateResult];
  'tasks:runUpdated': [workspaceId: string, run: TaskRunSnapshotDto];

  'air:activeNodesChanged': [nodes: ActiveAirNode[]];
  'air:blockUpdated': [workspaceId: string, update: { canvasId: string; block: AirBlock }];
  'air:canvasUpdated': [workspaceId: string, update: { canvasId: string; canvas: AirCanvas }];
  'air:canvasAssetsUpdated': [workspaceId: string, update: { canvasId: string; assets: CanvasAssetInfo[] }];

  'messaging:bindingChanged': [workspaceId: string];
  'messaging:pendingChanged': [workspaceId: string];
  'messaging:platformStatus': [workspaceId: string, platform: PlatformId, status: MessagingPlatformRuntimeInfo];
  'messaging:waUiEvent': [message: { workspaceId: string; event: WhatsAppUiEvent }];

  'theme:preferencesChanged': [preferences: { colorTheme?: string }];
  'theme:workspaceThemeChanged': [change: { workspaceId: string; themeId: string | null }];
  'theme:systemChanged': [isDark: boolean];
  'theme:appChanged': [theme: ThemeOverrides | null];

  'window:focusState': [isFocused: boolean];
  'window:closeRequested': [request: WindowCloseRequest];
  'deeplink:navigate': [navigation: DeepLinkNavigation];
  'notification:navigate': [target: NotificationTarget];
  'badge:draw': [badge: { count: number }];
  'badge:drawWindows': [badge: { count: number }];
  'update:available': [info: UpdateInfo];
  /** A whole number from 0 to 100. */
  'update:downloadProgress': [percent: number];

  'terminal:data': [output: { id: string; data: string }];
  'terminal:exit': [exit: { id: string; exitCode: number; signal?: number }];
  'browser-pane:stateChanged': [state: BrowserInstanceInfo];
  'browser-pane:removed': [id: string];
  'browser-pane:interacted': [id: string];

  'menu:newChat': [];
  'menu:openSettings': [];
  'menu:keyboardShortcuts': [];
  'menu:toggleFocusMode': [];
  'menu:toggleSidebar': [];
}

/**
 * The union of the keys above, so a new row widens it by itself. Indexing the map with one of them
 * gives a tuple that can be spread as rest parameters: 'sources:changed' takes a workspace id and
 * then the sources, 'terminal:exit' takes a single object, and 'menu:newChat' takes nothing. The
 * labels in a tuple are not checked, only position and type are. In 'sessions:screenshotTaken' the
 * first two arguments are both strings, so swapping them still compiles. The workspace id is not
 * always the first argument either: 'messaging:waUiEvent' and 'theme:workspaceThemeChanged' carry
 * it inside their object.
 */
export type BroadcastChannel = keyof BroadcastEventMap;
