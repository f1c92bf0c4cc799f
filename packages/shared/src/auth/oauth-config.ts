/**
 * Where the subscription sign-ins go. Each address can be set from the environment, for a company's gateway or a
 * test's own server; it is read anew for every sign-in. The client ids are the providers' public ones for sign-ins
 * with PKCE, which have no client secret.
 */
const address = (variable: string, official: string): string => process.env[variable] || official;

export const CLAUDE_OAUTH_CONFIG = {
  get CLIENT_ID() {
    return address('VELTO_CLAUDE_CLIENT_ID', '9d1c250a-e61b-44d9-88ed-5944d1962f5e');
  },
  get AUTH_URL() {
    return address('VELTO_CLAUDE_AUTH_URL', 'https://claude.ai/oauth/authorize');
  },
  get TOKEN_URL() {
    return address('VELTO_CLAUDE_TOKEN_URL', 'https://platform.claude.com/v1/oauth/token');
  },
  REDIRECT_URI: 'https://platform.claude.com/oauth/code/callback',
  SCOPES: 'org:create_api_key user:profile user:inference',
};

export const CHATGPT_OAUTH_CONFIG = {
  get CLIENT_ID() {
    // The one that the coding agent's provider library refreshes with: tokens belong to the client that asked for them.
    return address('VELTO_CHATGPT_CLIENT_ID', 'app_EMoamEEZ73f0CkXaXp7hrann');
  },
  get AUTH_URL() {
    return address('VELTO_CHATGPT_AUTH_URL', 'https://auth.openai.com/oauth/authorize');
  },
  get TOKEN_URL() {
    return address('VELTO_CHATGPT_TOKEN_URL', 'https://auth.openai.com/oauth/token');
  },
  // Registered with the provider, so neither the port nor the path can change.
  REDIRECT_URI: 'http://localhost:1455/auth/callback',
  CALLBACK_PORT: 1455,
  SCOPES: 'openid profile email offline_access',
};
