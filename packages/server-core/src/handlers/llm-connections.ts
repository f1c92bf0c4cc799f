import { findCursorAgent } from '@velto/shared/agent/cursor/installed-agent';
import { getUsedSlugs } from '@velto/shared/config/llm/llm-connection-store';
import { getPiProviderBaseUrl, getPiProviderModels } from '@velto/shared/config/models/models-pi';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { RpcServer } from '../transport/types.ts';
import { cancelChatGptSignIn, completeChatGptSignIn, startChatGptSignIn } from './llm-connections/chatgpt-sign-in.ts';
import type { LlmConnectionsDeps } from './llm-connections/deps.ts';
import { cancelDeviceCodeSignIn, runPiDeviceCodeOAuth } from './llm-connections/device-code-sign-in.ts';
import { listConnectionsWithStatus } from './llm-connections/list-connections.ts';
import {
  makeDefaultConnection,
  removeConnection,
  saveConnection,
  setWorkspaceDefault,
} from './llm-connections/save-connection.ts';
import { setupConnection } from './llm-connections/setup-connection.ts';
import { testConnectionSetup, testStoredConnection } from './llm-connections/test-connection.ts';

const { llmConnections: CONNECTIONS, chatgpt: CHATGPT } = RPC_CHANNELS;

export const HANDLED_CHANNELS = [
  ...channelsOf(CONNECTIONS, CONNECTIONS.CHANGED, CONNECTIONS.PI_OAUTH_DEVICE_CODE, CONNECTIONS.COPILOT_DEVICE_CODE),
  ...channelsOf(CHATGPT),
];

export function registerLlmConnectionsHandlers(server: RpcServer, deps: LlmConnectionsDeps): void {
  const { platform } = deps;
  const { logger } = platform;

  server.handle(CONNECTIONS.LIST, () => listConnectionsWithStatus());
  server.handle(CONNECTIONS.GET_USED_SLUGS, () => getUsedSlugs());
  server.handle(CONNECTIONS.SAVE, (_context, connection) => saveConnection(connection, deps));
  server.handle(CONNECTIONS.DELETE, (_context, slug) => removeConnection(slug, deps));
  server.handle(CONNECTIONS.SET_DEFAULT, (_context, slug) => makeDefaultConnection(slug, deps));
  server.handle(CONNECTIONS.SET_WORKSPACE_DEFAULT, (_context, workspaceId, slug) =>
    setWorkspaceDefault(workspaceId, slug, deps),
  );
  server.handle(CONNECTIONS.SETUP, (_context, setup) => setupConnection(setup, deps));
  server.handle(CONNECTIONS.TEST, (_context, slug) => testStoredConnection(slug, platform));
  server.handle(CONNECTIONS.TEST_SETUP, (_context, params) => testConnectionSetup(params, platform));
  server.handle(CONNECTIONS.GET_API_KEY, (_context, slug) => getCredentialManager().getLlmApiKey(slug));
  server.handle(CONNECTIONS.GET_PI_PROVIDER_BASE_URL, (_context, provider) => getPiProviderBaseUrl(provider));
  server.handle(CONNECTIONS.GET_PI_PROVIDER_MODELS, (_context, provider) => getPiProviderModels(provider));
  server.handle(CONNECTIONS.IS_CURSOR_INSTALLED, () => ({ installed: findCursorAgent() !== undefined }));

  server.handle(CONNECTIONS.START_PI_OAUTH, ({ clientId }, providerId, connectionSlug) =>
    runPiDeviceCodeOAuth(
      server,
      { providerId, connectionSlug, clientId, deviceCodeChannel: CONNECTIONS.PI_OAUTH_DEVICE_CODE },
      logger,
    ),
  );
  server.handle(CONNECTIONS.START_COPILOT_OAUTH, ({ clientId }, connectionSlug) =>
    runPiDeviceCodeOAuth(
      server,
      {
        providerId: 'github-copilot',
        connectionSlug,
        clientId,
        deviceCodeChannel: CONNECTIONS.COPILOT_DEVICE_CODE,
      },
      logger,
    ),
  );
  server.handle(CONNECTIONS.CANCEL_DEVICE_CODE, ({ clientId }) => cancelDeviceCodeSignIn(clientId));

  server.handle(CHATGPT.START_OAUTH, ({ clientId }, slug) => startChatGptSignIn(clientId, slug));
  server.handle(CHATGPT.COMPLETE_OAUTH, ({ clientId }, answer) => completeChatGptSignIn(clientId, answer, logger));
  server.handle(CHATGPT.CANCEL_OAUTH, (_context, { state }) => cancelChatGptSignIn(state));
}
