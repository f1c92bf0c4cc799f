/** The user keeps the keys of webhooks in variables whose names begin so. */
export const WEBHOOK_VARIABLE_PREFIX = 'VELTO_WH_';

/**
 * An environment without what only this process may use: with the server's token a program could approve its own
 * requests, and a webhook's key is to be sent, not to be read.
 */
export const withoutOwnSecrets = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(
    Object.entries(env).filter(([name]) => name !== 'VELTO_SERVER_TOKEN' && !name.startsWith(WEBHOOK_VARIABLE_PREFIX)),
  );
