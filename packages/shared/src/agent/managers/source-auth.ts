/*
 * Chooses the sign-in tool from a source's type, authentication type and provider, with null when
 * none fits.
 */
import type { AgentSource } from './source-record.ts';

const API_SIGN_IN_TOOLS: Record<string, string> = {
  google: 'source_google_oauth_trigger',
  slack: 'source_slack_oauth_trigger',
  microsoft: 'source_microsoft_oauth_trigger',
};

const MCP_SIGN_IN_TOOLS: Record<string, string> = {
  oauth: 'source_oauth_trigger',
  bearer: 'source_credential_prompt',
};

/** The tool with which the model asks the user to sign in to a source. */
export function getAuthToolName({ config }: AgentSource): string | null {
  if (config.type === 'mcp') return MCP_SIGN_IN_TOOLS[config.mcp?.authType ?? ''] ?? null;
  const authType = config.type === 'api' ? config.api?.authType : undefined;
  if (!authType || authType === 'none') return null;
  // A listed provider wins over the authentication type. Otherwise "oauth" gets the general
  // sign-in, and whatever else remains gets the credential prompt.
  return (
    API_SIGN_IN_TOOLS[config.provider ?? ''] ??
    (authType === 'oauth' ? 'source_oauth_trigger' : 'source_credential_prompt')
  );
}
