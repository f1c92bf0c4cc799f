/** The Claude sign-in for callers on the user's own machine that can ask for the code themselves. */
import { exchangeClaudeCode, prepareClaudeOAuth, type ClaudeOAuthTokens } from './claude-oauth.ts';
import { openInBrowser } from './open-browser.ts';

type StatusListener = (status: string) => void;

export async function startClaudeOAuth(onStatus?: StatusListener, openUrl = openInBrowser): Promise<string> {
  onStatus?.('Generating authentication URL...');
  const authUrl = prepareClaudeOAuth();
  onStatus?.('Opening browser for authentication...');
  await openUrl(authUrl);
  onStatus?.('Waiting for you to copy the authorization code...');
  return authUrl;
}

interface AuthenticateOptions {
  onStatus?: StatusListener;
  getAuthorizationCode?: () => Promise<string>;
  openUrl?: (url: string) => Promise<void>;
}

/** The whole flow. Nothing is stored. */
export async function authenticateWithClaude(options: AuthenticateOptions): Promise<ClaudeOAuthTokens> {
  const { onStatus, getAuthorizationCode, openUrl } = options;
  if (!getAuthorizationCode) throw new Error('getAuthorizationCode callback is required');
  await startClaudeOAuth(onStatus, openUrl);
  return exchangeClaudeCode(await getAuthorizationCode(), onStatus);
}
