/*
 * Answers the requests that read and change settings: thinking level, session model, workspace
 * settings, preferences, drafts, switches and a few more. Most handlers only pass a request on to
 * the shared config or to a neighbouring module. What this level adds is the telling: a changed
 * workspace setting is stored first and then pushed to the windows that show it. Drafts and
 * switches register their own handlers from here.
 */
import { getRtkGain, getRtkStatus } from '@velto/shared/agent/pre-tool-use/rtk';
import { getNetworkProxySettings } from '@velto/shared/config/proxy';
import * as settings from '@velto/shared/config/settings';
import { isValidThinkingLevel, THINKING_LEVEL_IDS } from '@velto/shared/config/models/thinking';
import { i18n } from '@velto/shared/i18n/instance';
import { channelsOf, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { CodedError } from '@velto/shared/protocol/errors';
import { requestClientOpenFileDialog } from '../../transport/capabilities.ts';
import { pushTyped } from '../../transport/push-typed.ts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';
import { registerDraftHandlers } from './drafts.ts';
import { readPreferencesFile, writePreferencesFile } from './preferences-file.ts';
import { registerSwitchHandlers, SWITCH_CHANNELS } from './switches.ts';
import { readWorkspaceSettings, updateWorkspaceSetting } from './workspace-settings.ts';

/**
 * Has to stay in step with the handlers registered below. Drafts leave out their CHANGED channel
 * because the server pushes on it and takes no requests there.
 */
export const HANDLED_CHANNELS = [
  C.settings.GET_DEFAULT_THINKING_LEVEL,
  C.settings.SET_DEFAULT_THINKING_LEVEL,
  C.sessions.GET_MODEL,
  C.sessions.SET_MODEL,
  C.dialog.OPEN_FOLDER,
  C.workspace.SETTINGS_GET,
  C.workspace.SETTINGS_UPDATE,
  C.rtk.GET_STATUS,
  C.rtk.GET_GAIN,
  ...channelsOf(C.preferences, C.preferences.CHANGED),
  ...channelsOf(C.drafts, C.drafts.CHANGED),
  C.settings.GET_NETWORK_PROXY,
  ...SWITCH_CHANNELS,
] as const;

/**
 * The level comes from a window as an unknown value. An invalid one and one that could not be
 * stored both throw, so the success answer means that the level was written.
 */
function setDefaultThinkingLevel(level: unknown): { success: true } {
  if (!isValidThinkingLevel(level)) {
    throw new Error(`Invalid thinking level: ${level}. Valid values: ${THINKING_LEVEL_IDS.join(', ')}`);
  }
  if (!settings.setDefaultThinkingLevel(level)) throw new Error('Failed to persist default thinking level');
  return { success: true };
}

export function registerSettingsHandlers(server: RpcServer, deps: HandlerDeps): void {
  const { sessionManager, platform, windowManager } = deps;
  const { logger } = platform;
  server.handle(C.settings.GET_DEFAULT_THINKING_LEVEL, () => settings.getDefaultThinkingLevel());
  server.handle(C.settings.SET_DEFAULT_THINKING_LEVEL, (_context, level: unknown) => setDefaultThinkingLevel(level));

  // A session without a model of its own gives null rather than undefined.
  server.handle(C.sessions.GET_MODEL, (_context, sessionId) => sessionManager.getSessionModel(sessionId) ?? null);
  server.handle(C.sessions.SET_MODEL, async (_context, sessionId, workspaceId, model, connection) => {
    await sessionManager.updateSessionModel(sessionId, workspaceId, model, connection);
    const suffix = connection ? ` (connection: ${connection})` : '';
    logger.info(`Session ${sessionId} model updated to: ${model}${suffix}`);
  });

  server.handle(C.rtk.GET_STATUS, (_context, options) => getRtkStatus(options ?? {}));
  server.handle(C.rtk.GET_GAIN, () => getRtkGain());

  server.handle(C.dialog.OPEN_FOLDER, async ({ clientId }, isSystemOnly) => {
    // The dialog opens at the client that asked, since the server may run on another machine.
    const result = await requestClientOpenFileDialog(server, clientId, {
      properties: ['openDirectory', 'createDirectory'],
      title: i18n.t('shell.chooseFolder'),
      isSystemOnly: isSystemOnly === true,
    });
    // A code of its own tells a window without such a dialog from a user who cancelled, for whom
    // the answer is null.
    if (result.isUnavailable) throw new CodedError('CAPABILITY_UNAVAILABLE', 'This system has no dialog for folders.');
    return result.canceled ? null : (result.filePaths[0] ?? null);
  });

  server.handle(C.workspace.SETTINGS_GET, (_context, workspaceId) => readWorkspaceSettings(workspaceId, logger));
  server.handle(C.workspace.SETTINGS_UPDATE, (_context, workspaceId, key, value: unknown, basedOn: unknown) => {
    // This throws on a refused key or value, so the pushes below speak only of changes that were
    // saved.
    updateWorkspaceSetting(workspaceId, { key, value, basedOn }, logger);
    pushTyped(server, C.workspace.SETTINGS_CHANGED, { to: 'workspace', workspaceId }, workspaceId);
    // Only the name is shown outside the workspace itself. A change of 'model' ends here, while
    // one of 'name' also renews the window titles and tells all clients that the list of
    // workspaces changed. A server without windows of its own has no window manager, hence the
    // optional calls.
    if (key !== 'name') return;
    windowManager?.refreshWindowTitles?.();
    pushTyped(server, C.workspaces.CHANGED, { to: 'all' });
  });
  server.handle(C.preferences.READ, () => readPreferencesFile());
  server.handle(C.preferences.WRITE, (_context, content) => writePreferencesFile(content));

  registerDraftHandlers(server, sessionManager);

  server.handle(C.settings.GET_NETWORK_PROXY, () => getNetworkProxySettings());
  registerSwitchHandlers(server);
}
