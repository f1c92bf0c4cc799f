import type { SourceServices } from '../../source-services.ts';
import type { ToolSourceConfig } from '../../types.ts';
import { testApiConnection } from './api-connection.ts';
import { testMcpConnection } from './mcp-connection.ts';

/** Whether the service itself says that what the user has typed is wrong. One that can't be asked says nothing. */
export async function isSecretRefused(services: SourceServices, config: ToolSourceConfig, secret: string) {
  const credentialManager = { ...services.credentialManager, getToken: async () => secret };
  const [context, signedIn] = [
    { ...services, credentialManager },
    { ...config, isAuthenticated: true },
  ];
  if (config.type === 'mcp') return Boolean((await testMcpConnection(context, signedIn)).isRefused);
  // At its bare address a service may refuse every key.
  return Boolean(config.api?.testEndpoint && (await testApiConnection(context, signedIn)).isRefused);
}
