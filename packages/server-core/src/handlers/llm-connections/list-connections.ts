import { isConnectionAuthenticated } from '@velto/shared/auth/state';
import { getDefaultLlmConnection, getLlmConnections } from '@velto/shared/config/llm/llm-connection-store';
import {
  getDefaultModelsForConnection,
  isPiProvider,
  type LlmConnection,
  type LlmConnectionWithStatus,
} from '@velto/shared/config/llm/llm-connections';
import { say } from '@velto/shared/i18n/say';

async function withStatus(connection: LlmConnection, defaultSlug: string | null): Promise<LlmConnectionWithStatus> {
  const isAuthenticated = await isConnectionAuthenticated(connection);
  const { providerType, piAuthProvider, models } = connection;
  // A window can't ask the provider library itself.
  const needsModels = isPiProvider(providerType) && !models?.length;
  return {
    ...connection,
    ...(needsModels && { models: getDefaultModelsForConnection(providerType, piAuthProvider) }),
    isAuthenticated,
    ...(!isAuthenticated && { authError: say('engine.connection.missing').words }),
    isDefault: connection.slug === defaultSlug,
  };
}

export function listConnectionsWithStatus(): Promise<LlmConnectionWithStatus[]> {
  const defaultSlug = getDefaultLlmConnection();
  return Promise.all(getLlmConnections().map((connection) => withStatus(connection, defaultSlug)));
}
