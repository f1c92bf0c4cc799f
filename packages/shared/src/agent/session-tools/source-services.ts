import type { McpCheck, SourceServices, ToolSource } from '@velto/session-tools-core/source-services';
import { engineError, tellFailure } from '../../i18n/say.ts';
import { isGoogleOAuthConfigured } from '../../auth/source-oauth/google.ts';
import { hideSecrets, secretsOf } from '../../mcp/quoted-secrets.ts';
import type { McpValidationResult } from '../../mcp/validation.ts';
import { secretFetch } from '../../utils/network/secret-fetch.ts';
import { getSourceCredentialManager } from '../../sources/credential-manager.ts';
import { configWithClientSecret } from '../../sources/credentials/client-secret.ts';
import * as infer from '../../sources/infer-service.ts';
import { collectEnvSecrets } from '../../sources/mcp-server-config.ts';
import { loadSourceOrThrow, saveSourceConfig } from '../../sources/storage.ts';
import { type FolderSourceConfig } from '../../sources/types.ts';
import { isLocalMcpEnabled } from '../../workspaces/settings.ts';

const loadValidation = () => import('../../mcp/validation.ts');

async function check(validate: () => Promise<McpValidationResult>): Promise<McpCheck> {
  try {
    const { success, error, errorType, tools, serverInfo } = await validate();
    const server = { serverName: serverInfo?.name, serverVersion: serverInfo?.version };
    return {
      success,
      error,
      needsAuth: errorType === 'needs-auth',
      toolCount: tools?.length,
      toolNames: tools,
      ...server,
    };
  } catch (error) {
    return tellFailure(error);
  }
}

export function createSourceServices(root: string): SourceServices {
  const credentials = getSourceCredentialManager();
  const load = ({ config }: ToolSource) => loadSourceOrThrow(root, config.slug);
  return {
    credentialManager: {
      hasValidCredentials: async (source) => credentials.hasValidCredentials(load(source)),
      coversScopes: async (source) => credentials.coversScopes(load(source)),
      getToken: async (source) => credentials.getToken(load(source)),
      refresh: async (source) => credentials.refresh(load(source)),
    },
    saveSourceConfig: (config) => saveSourceConfig(root, config as FolderSourceConfig),
    isGoogleOAuthConfigured(source) {
      const { api } = configWithClientSecret(load(source));
      return isGoogleOAuthConfigured(api?.googleOAuthClientId, api?.googleOAuthClientSecret);
    },
    hideSecrets({ config: { mcp, api } }, text) {
      const headers = mcp?.headers ?? api?.defaultHeaders;
      return hideSecrets(text, secretsOf({ ...mcp, headers, url: mcp?.url ?? api?.baseUrl }));
    },
    inferGoogleService: infer.inferGoogleServiceFromUrl,
    inferSlackService: infer.inferSlackServiceFromUrl,
    inferMicrosoftService: infer.inferMicrosoftServiceFromUrl,
    validateStdioMcpConnection: (source) =>
      check(async () => {
        if (!isLocalMcpEnabled(root)) throw engineError('engine.source.localOff');
        const { command = '', args, env } = source.config.mcp ?? {};
        const secrets = (await collectEnvSecrets(load(source))) ?? {};
        const { validateStdioMcpConnection } = await loadValidation();
        const result = await validateStdioMcpConnection({ command, args, env: { ...env, ...secrets } });
        // The failure quotes what the server printed, and is both saved and shown to the model.
        const hide = (text: string, secret: string) => (secret ? text.replaceAll(secret, '[REDACTED]') : text);
        return { ...result, error: result.error && Object.values(secrets).reduce(hide, result.error) };
      }),
    validateMcpConnection: ({ url, headers, accessToken }) =>
      check(async () => {
        const { validateMcpConnection } = await loadValidation();
        return validateMcpConnection({ mcpUrl: url, mcpHeaders: headers, mcpAccessToken: accessToken });
      }),
    sendApiRequest: secretFetch,
  };
}
