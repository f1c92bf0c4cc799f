import { say } from '../../../i18n/say.ts';
import { getValidClaudeOAuthToken, noteRefusedClaudeToken } from '../../../auth/claude-token.ts';
import { CLAUDE_ROUTING_ENV_KEYS, resolveAuthEnvVars, withCredentials } from '../../../config/llm/auth-env.ts';
import { getLlmConnection } from '../../../config/llm/llm-connection-store.ts';
import { getCredentialManager } from '../../../credentials/manager.ts';
import type { PostInitResult } from '../../backend/types.ts';

const SECRET_VARIABLES: ReadonlySet<string> = new Set([
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_CUSTOM_HEADERS',
  'CLAUDE_CODE_OAUTH_TOKEN',
]);

/**
 * The user's own "~/.claude/settings.json" can name another address, key or key program, and counts more than the
 * environment does. Only settings given with the query stand above it; an empty text there means none. Secrets aren't
 * repeated there: `HOST_MANAGED` guards them.
 */
export function connectionSettings(env: Record<string, string>, envOverrides: Record<string, string> = {}) {
  const routing = Object.fromEntries(CLAUDE_ROUTING_ENV_KEYS.map((name) => [name, env[name] ?? '']));
  const open = Object.entries({ ...envOverrides, ...routing }).filter(
    ([name, value]) => !value || !SECRET_VARIABLES.has(name),
  );
  return {
    apiKeyHelper: '',
    env: Object.fromEntries(open),
    // Else the vendor would be asked about each site before it is read, also by those who chose another server.
    ...(env.ANTHROPIC_BASE_URL ? { skipWebFetchPreflight: true } : {}),
  };
}

/** The executable doesn't start without a key, also for a server that asks for none. */
function withSomeKey(variables: Record<string, string>): Record<string, string> {
  const hasKey = variables.ANTHROPIC_API_KEY || variables.CLAUDE_CODE_OAUTH_TOKEN;
  return hasKey || !variables.ANTHROPIC_BASE_URL ? variables : { ...variables, ANTHROPIC_API_KEY: 'not-needed' };
}

const warning = (authWarning: string): PostInitResult => ({
  authInjected: false,
  authWarning,
  authWarningLevel: 'error',
});

/**
 * One agent's credentials. They go into the environment of its own processes and nowhere else: in that of this process,
 * the next agent's conversation could leave for another provider, and every terminal and tool server would see them.
 */
export class ClaudeAuth {
  readonly #connectionSlug: string | undefined;
  /** Undefined where the credential is left to the environment: by the connection, or because none is stored. */
  #variables: Record<string, string> | undefined;
  #expires = false;

  constructor(connectionSlug: string | undefined) {
    this.#connectionSlug = connectionSlug;
    if (connectionSlug) this.#variables = {};
  }

  async resolve(): Promise<PostInitResult> {
    const slug = this.#connectionSlug;
    if (!slug) return warning('No connection slug available');
    const connection = getLlmConnection(slug);
    if (!connection) return warning(say('engine.connection.notFound', { connection: slug }).words);
    this.#expires = connection.authType === 'oauth';
    const result = await resolveAuthEnvVars(connection, slug, getCredentialManager(), getValidClaudeOAuthToken);
    this.#variables = connection.authType === 'environment' ? undefined : withSomeKey(result.envVars);
    return result.success ? { authInjected: true } : warning(result.warning ?? `No credentials for: ${slug}`);
  }

  /** A sign-in's token lives for hours, a session for days. */
  async refresh(): Promise<void> {
    if (this.#expires) await this.resolve();
  }

  /** The next agent of the connection gets a new token, where there is one to be had. */
  noteRefused(): void {
    const token = this.#variables?.CLAUDE_CODE_OAUTH_TOKEN;
    if (this.#expires && token) noteRefusedClaudeToken(token);
  }

  /** Puts the credentials into a whole environment and takes out what belongs to others. */
  apply(env: Record<string, string>, envOverrides: Record<string, string> = {}): Record<string, string> {
    return this.#variables ? withCredentials(env, { ...this.#variables, ...envOverrides }) : env;
  }
}
