import { getRtkGain, getRtkStatus } from '@velto/shared/agent/pre-tool-use/rtk';
import { invalidateAllSessionToolsCaches } from '@velto/shared/agent/session-callback-registry';
import { getNetworkProxySettings } from '@velto/shared/config/proxy';
import * as settings from '@velto/shared/config/settings';
import { isValidThinkingLevel, THINKING_LEVEL_IDS } from '@velto/shared/config/models/thinking';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { RequestChannel } from '@velto/shared/protocol/contract/index';
import { requestClientOpenFileDialog } from '../../transport/capabilities.ts';
import type { HandlerArgs, HandlerResult, RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';
import { registerDraftHandlers } from './drafts.ts';
import { readPreferencesFile, writePreferencesFile } from './preferences-file.ts';
import { readWorkspaceSettings, updateWorkspaceSetting } from './workspace-settings.ts';

type Switch = { [K in RequestChannel]: readonly [K, (...args: HandlerArgs<K>) => HandlerResult<K>] }[RequestChannel];

/** Switches of the whole application: the channel that reads one and the channel that changes it. */
const SWITCHES = [
  [C.input.GET_AUTO_CAPITALISATION, settings.getAutoCapitalisation],
  [C.input.SET_AUTO_CAPITALISATION, settings.setAutoCapitalisation],
  [C.input.GET_SEND_MESSAGE_KEY, settings.getSendMessageKey],
  [C.input.SET_SEND_MESSAGE_KEY, settings.setSendMessageKey],
  [C.input.GET_SPELL_CHECK, settings.getSpellCheck],
  [C.input.SET_SPELL_CHECK, settings.setSpellCheck],
  [C.power.GET_KEEP_AWAKE, settings.getKeepAwakeWhileRunning],
  [C.appearance.GET_RICH_TOOL_DESCRIPTIONS, settings.getRichToolDescriptions],
  [C.appearance.SET_RICH_TOOL_DESCRIPTIONS, settings.setRichToolDescriptions],
  [C.caching.GET_EXTENDED_PROMPT_CACHE, settings.getExtendedPromptCache],
  [C.caching.SET_EXTENDED_PROMPT_CACHE, settings.setExtendedPromptCache],
  [C.caching.GET_ENABLE_1M_CONTEXT, settings.getEnable1MContext],
  [C.caching.SET_ENABLE_1M_CONTEXT, settings.setEnable1MContext],
  [C.rtk.GET_ENABLED, settings.getRtkEnabled],
  [C.rtk.SET_ENABLED, settings.setRtkEnabled],
  [C.tools.GET_BROWSER_TOOL_ENABLED, settings.getBrowserToolEnabled],
  [C.tools.SET_BROWSER_TOOL_ENABLED, setBrowserToolEnabled],
  [C.settings.GET_NETWORK_PROXY, getNetworkProxySettings],
] as const satisfies readonly Switch[];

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
  C.preferences.READ,
  C.preferences.WRITE,
  C.drafts.GET,
  C.drafts.SET,
  C.drafts.SET_FILES,
  C.drafts.DELETE,
  C.drafts.GET_ALL,
  ...SWITCHES.map(([channel]) => channel),
] as const;

function setBrowserToolEnabled(enabled: boolean): void {
  settings.setBrowserToolEnabled(enabled);
  // The sessions' tools were built with or without the browser.
  invalidateAllSessionToolsCaches();
}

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

  server.handle(C.sessions.GET_MODEL, (_context, sessionId) => sessionManager.getSessionModel(sessionId) ?? null);
  server.handle(C.sessions.SET_MODEL, async (_context, sessionId, workspaceId, model, connection) => {
    await sessionManager.updateSessionModel(sessionId, workspaceId, model, connection);
    const suffix = connection ? ` (connection: ${connection})` : '';
    logger.info(`Session ${sessionId} model updated to: ${model}${suffix}`);
  });

  server.handle(C.rtk.GET_STATUS, (_context, options) => getRtkStatus(options ?? {}));
  server.handle(C.rtk.GET_GAIN, () => getRtkGain());

  server.handle(C.dialog.OPEN_FOLDER, async ({ clientId }) => {
    const result = await requestClientOpenFileDialog(server, clientId, {
      properties: ['openDirectory', 'createDirectory'],
      title: i18n.t('shell.chooseFolder'),
    });
    return result.canceled ? null : (result.filePaths[0] ?? null);
  });

  server.handle(C.workspace.SETTINGS_GET, (_context, workspaceId) => readWorkspaceSettings(workspaceId, logger));
  server.handle(C.workspace.SETTINGS_UPDATE, (_context, workspaceId, key, value: unknown) => {
    updateWorkspaceSetting(workspaceId, key, value, logger);
    if (key === 'name') windowManager?.refreshWindowTitles?.();
  });
  server.handle(C.preferences.READ, () => readPreferencesFile());
  server.handle(C.preferences.WRITE, (_context, content) => writePreferencesFile(content));

  registerDraftHandlers(server, sessionManager);

  for (const [channel, access] of SWITCHES) {
    server.handle(channel, (_context, value?: unknown) =>
      (access as (value: unknown) => HandlerResult<typeof channel>)(value),
    );
  }
}
