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

/** A page of the product's web application; undefined until its address is set. */
export function webAppPage(path: string): string | undefined {
  const base = address('VELTO_WEB_APP_URL', '');
  return base ? new URL(path, base).href : undefined;
}

// The sign-ins of API sources have no client built in: it comes from the environment or from the source.

export const googleOAuthConfig = () => ({
  clientId: address('GOOGLE_OAUTH_CLIENT_ID', ''),
  clientSecret: address('GOOGLE_OAUTH_CLIENT_SECRET', ''),
  authUrl: address('VELTO_GOOGLE_AUTH_URL', 'https://accounts.google.com/o/oauth2/v2/auth'),
  tokenUrl: address('VELTO_GOOGLE_TOKEN_URL', 'https://oauth2.googleapis.com/token'),
  accountUrl: address('VELTO_GOOGLE_ACCOUNT_URL', 'https://www.googleapis.com/oauth2/v2/userinfo'),
});

export const slackOAuthConfig = () => ({
  clientId: address('SLACK_OAUTH_CLIENT_ID', ''),
  clientSecret: address('SLACK_OAUTH_CLIENT_SECRET', ''),
  authUrl: address('VELTO_SLACK_AUTH_URL', 'https://slack.com/oauth/v2/authorize'),
  tokenUrl: address('VELTO_SLACK_TOKEN_URL', 'https://slack.com/api/oauth.v2.access'),
});

export const microsoftOAuthConfig = () => ({
  clientId: address('MICROSOFT_OAUTH_CLIENT_ID', ''),
  authUrl: address('VELTO_MICROSOFT_AUTH_URL', 'https://login.microsoftonline.com/common/oauth2/v2.0/authorize'),
  tokenUrl: address('VELTO_MICROSOFT_TOKEN_URL', 'https://login.microsoftonline.com/common/oauth2/v2.0/token'),
  accountUrl: address('VELTO_MICROSOFT_ACCOUNT_URL', 'https://graph.microsoft.com/v1.0/me'),
});
