/*
 * Turns the application's sign-ins into flat stored records and back, under ids built from a type
 * plus a connection slug or a workspace id. The secret itself sits in the record's `value`;
 * setters and getters rename the other fields between the caller's shape and the stored one. For a
 * connection's API key and OAuth token, a lookup can also take the connection's present servers
 * into account. Those come from a reader held in module state, so registerConnectionServers has to
 * run before keys are saved or looked up that way. getCredentialManager hands its callers one
 * shared instance.
 */
import { debug } from '../utils/debug.ts';
import { CredentialBackends } from './backends.ts';
import { checkCredentialHealth, type ReadDefaultConnection } from './health.ts';
import type {
  CredentialHealthStatus,
  CredentialId,
  LlmAuthType,
  LlmCredentialType,
  StoredCredential,
} from './types.ts';

/**
 * `expiresAt` is in epoch milliseconds, since isExpired compares it with Date.now().
 */
export interface ClaudeOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  source?: string;
  /** The one connection that may use it. */
  connectionSlug?: string;
}

interface LlmOAuthCredentials {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  idToken?: string;
}

interface WorkspaceOAuthCredentials {
  accessToken: string;
  tokenType?: string;
  clientId?: string;
}

interface LlmIamCredentials {
  accessKeyId: string;
  secretAccessKey: string;
  region?: string;
  sessionToken?: string;
}

interface LlmServiceAccount {
  serviceAccountJson: string;
  projectId?: string;
  region?: string;
  email?: string;
}

/**
 * A token that passes the expiry check has at least this long left, 300,000 ms.
 */
const EXPIRY_MARGIN_MS = 5 * 60_000;
const ANTHROPIC_API_KEY: CredentialId = { type: 'anthropic_api_key' };
/**
 * One record for the whole application, unlike the per-connection ids from `llm`: a new sign-in
 * takes the place of the last, whichever connection that was for.
 */
const CLAUDE_OAUTH: CredentialId = { type: 'claude_oauth' };

/** What a sign-in from before there were connections became. */
const FIRST_CLAUDE_CONNECTION = 'claude-max';

/**
 * Only a missing slug falls back: `{ accessToken: 't' }` belongs to 'claude-max', while an empty
 * slug would stay empty.
 */
export const signInOwner = (signIn: ClaudeOAuthCredentials): string => signIn.connectionSlug ?? FIRST_CLAUDE_CONNECTION;

const llm = (type: LlmCredentialType, connectionSlug: string): CredentialId => ({ type, connectionSlug });

/**
 * Picks the fields by name, so a property outside both shapes does not reach the store. Fields
 * that one kind of sign-in lacks, such as `idToken` for Claude, stay undefined.
 */
function toStored({ accessToken: value, ...fields }: ClaudeOAuthCredentials & LlmOAuthCredentials): StoredCredential {
  const { refreshToken, expiresAt, idToken, source, connectionSlug } = fields;
  return { value, refreshToken, expiresAt, idToken, source, connectionSlug };
}

/** The server of a connection; none for one that isn't there. */
type ServersOf = (connectionSlug: string) => string[];

/**
 * Until a reader is registered, a connection has no servers, and a key saved by then carries no
 * `servers` field.
 */
let serversOf: ServersOf = () => [];

/** Handed in, since the configuration that knows the connections keeps its own tokens in the credential store. */
export function registerConnectionServers(reader: ServersOf): void {
  serversOf = reader;
}

/** The one door to the application's secrets. */
export class CredentialManager extends CredentialBackends {
  /** The application-wide Anthropic key of old versions. */
  async getApiKey(): Promise<string | null> {
    // An empty stored value also comes back as null, so callers have one case for "no key".
    return (await this.get(ANTHROPIC_API_KEY))?.value || null;
  }

  async setApiKey(key: string): Promise<void> {
    await this.set(ANTHROPIC_API_KEY, { value: key });
  }

  async getClaudeOAuth(): Promise<string | null> {
    return (await this.get(CLAUDE_OAUTH))?.value || null;
  }

  async setClaudeOAuth(token: string): Promise<void> {
    // Stores the token alone, without refresh token, expiry or slug, so getClaudeOAuthOf then
    // finds it only for 'claude-max'.
    await this.set(CLAUDE_OAUTH, { value: token });
  }

  async getClaudeOAuthCredentials(): Promise<ClaudeOAuthCredentials | null> {
    const stored = await this.get(CLAUDE_OAUTH);
    if (!stored) return null;
    const { value: accessToken, refreshToken, expiresAt, source, connectionSlug } = stored;
    return { accessToken, refreshToken, expiresAt, source, connectionSlug };
  }

  /** The shared record holds the latest sign-in, which may be to the account of another connection. */
  async getClaudeOAuthOf(slug: string): Promise<ClaudeOAuthCredentials | null> {
    const signIn = await this.getClaudeOAuthCredentials();
    // Null both when there is no sign-in and when it belongs to another connection: with a record
    // for 'work', asking for 'claude-max' gives null.
    return signIn && signInOwner(signIn) === slug ? signIn : null;
  }

  /**
   * Checks the owner first because the record is shared: removing one connection must not sign out
   * another that has signed in since.
   */
  async deleteClaudeOAuthOf(slug: string): Promise<void> {
    if (await this.getClaudeOAuthOf(slug)) await this.delete(CLAUDE_OAUTH);
  }

  async setClaudeOAuthCredentials(credentials: ClaudeOAuthCredentials): Promise<void> {
    await this.set(CLAUDE_OAUTH, toStored(credentials));
  }

  async renewClaudeOAuthCredentials(credentials: ClaudeOAuthCredentials): Promise<void> {
    await this.renew(CLAUDE_OAUTH, toStored(credentials));
  }

  async getWorkspaceOAuth(workspaceId: string): Promise<WorkspaceOAuthCredentials | null> {
    const stored = await this.get({ type: 'workspace_oauth', workspaceId });
    return stored && { accessToken: stored.value, tokenType: stored.tokenType, clientId: stored.clientId };
  }

  async setWorkspaceOAuth(workspaceId: string, credentials: WorkspaceOAuthCredentials): Promise<void> {
    const { accessToken: value, tokenType, clientId } = credentials;
    await this.set({ type: 'workspace_oauth', workspaceId }, { value, tokenType, clientId });
  }

  async deleteWorkspaceCredentials(workspaceId: string): Promise<void> {
    // An empty filter field matches everything, which would delete every secret of the application.
    if (!workspaceId) return;
    // The filter names no type, so this takes in every kind of secret stored for the workspace,
    // not just its OAuth token.
    for (const id of await this.list({ workspaceId })) await this.delete(id);
  }

  /** Nothing when the connection has come to name another server than its key was typed for. */
  async getLlmApiKey(slug: string): Promise<string | null> {
    // getFor is called without await, so the backends have to be ready before it.
    await this.initialize();
    const stored = this.getFor(serversOf(slug), llm('llm_api_key', slug));
    // 'foreign' stands for a key given for another server. It is ruled out before `value` is read,
    // and an empty value ends as null too.
    return (stored !== 'foreign' && stored?.value) || null;
  }

  async setLlmApiKey(slug: string, apiKey: string): Promise<void> {
    const servers = serversOf(slug);
    // Records the servers that the connection has at the moment of saving, for later lookups to
    // compare. With none, the field is left out rather than saved as an empty list.
    await this.set(llm('llm_api_key', slug), { value: apiKey, ...(servers.length > 0 && { servers }) });
  }

  deleteLlmApiKey(slug: string): Promise<boolean> {
    return this.delete(llm('llm_api_key', slug));
  }

  /**
   * Does not compare servers; isSignedInAtServer answers that separately.
   */
  async getLlmOAuth(slug: string): Promise<LlmOAuthCredentials | null> {
    const stored = await this.get(llm('llm_oauth', slug));
    if (!stored) return null;
    const { value: accessToken, refreshToken, expiresAt, idToken } = stored;
    return { accessToken, refreshToken, expiresAt, idToken };
  }

  /** Whether a connection still names the server that it has signed in at, which alone may get its token. */
  async isSignedInAtServer(slug: string): Promise<boolean> {
    await this.initialize();
    // Anything but 'foreign' passes, also a lookup that finds nothing, so true does not mean that
    // a token exists.
    return this.getFor(serversOf(slug), llm('llm_oauth', slug)) !== 'foreign';
  }

  async setLlmOAuth(slug: string, credentials: LlmOAuthCredentials): Promise<void> {
    await this.set(llm('llm_oauth', slug), toStored(credentials));
  }

  async renewLlmOAuth(slug: string, credentials: LlmOAuthCredentials): Promise<void> {
    await this.renew(llm('llm_oauth', slug), toStored(credentials));
  }

  async getLlmIamCredentials(slug: string): Promise<LlmIamCredentials | null> {
    const stored = await this.get(llm('llm_iam', slug));
    // The secret is of no use without its key id, so a record that lacks the id counts as absent.
    if (!stored?.awsAccessKeyId) return null;
    return {
      accessKeyId: stored.awsAccessKeyId,
      secretAccessKey: stored.value,
      region: stored.awsRegion,
      sessionToken: stored.awsSessionToken,
    };
  }

  async setLlmIamCredentials(slug: string, credentials: LlmIamCredentials): Promise<void> {
    await this.set(llm('llm_iam', slug), {
      value: credentials.secretAccessKey,
      awsAccessKeyId: credentials.accessKeyId,
      awsRegion: credentials.region,
      awsSessionToken: credentials.sessionToken,
    });
  }

  async getLlmServiceAccount(slug: string): Promise<LlmServiceAccount | null> {
    const stored = await this.get(llm('llm_service_account', slug));
    if (!stored) return null;
    const { value: serviceAccountJson, gcpProjectId, gcpRegion, serviceAccountEmail } = stored;
    return { serviceAccountJson, projectId: gcpProjectId, region: gcpRegion, email: serviceAccountEmail };
  }

  async setLlmServiceAccount(slug: string, account: LlmServiceAccount): Promise<void> {
    await this.set(llm('llm_service_account', slug), {
      value: account.serviceAccountJson,
      gcpProjectId: account.projectId,
      gcpRegion: account.region,
      serviceAccountEmail: account.email,
    });
  }

  /**
   * A slug can hold a secret of each kind at once, so all four ids are cleared, whichever one the
   * connection uses now. The shared Claude sign-in goes only if this slug owns it.
   */
  async deleteLlmCredentials(slug: string): Promise<void> {
    for (const type of ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'] as const) {
      await this.delete(llm(type, slug));
    }
    await this.deleteClaudeOAuthOf(slug);
  }

  /** Whether a connection has what its way of signing in needs. */
  async hasLlmCredentials(slug: string, authType: LlmAuthType, providerType?: string): Promise<boolean> {
    // Ways of signing in that keep nothing in the store are ready without a lookup, and an unknown
    // one is not ready. The others need a secret of their own kind: an 'api_key' connection that
    // has only an OAuth token gives false.
    switch (authType) {
      case 'none':
      case 'environment':
        return true;
      case 'api_key':
      case 'api_key_with_endpoint':
      case 'bearer_token':
        return this.hasLlmApiKeyCredential(slug);
      case 'oauth':
        return this.hasLlmOAuthCredential(slug, providerType);
      case 'iam_credentials':
        return this.hasLlmIamCredential(slug);
      case 'service_account_file':
        return this.hasLlmServiceAccountCredential(slug);
      default:
        return false;
    }
  }

  async hasLlmApiKeyCredential(slug: string): Promise<boolean> {
    return Boolean(await this.getLlmApiKey(slug));
  }

  async hasLlmOAuthCredential(slug: string, _providerType?: string): Promise<boolean> {
    const stored = await this.getLlmOAuth(slug);
    if (!stored?.accessToken || !(await this.isSignedInAtServer(slug))) return false;
    // An expired token still counts if it can be refreshed. With expiry at 12:00 and the time
    // 11:57, the result is true with a refresh token and false without. A token with no expiry
    // counts without asking isExpired.
    return stored.expiresAt && this.isExpired(stored) ? Boolean(stored.refreshToken) : true;
  }

  async hasLlmIamCredential(slug: string): Promise<boolean> {
    // The getter has already required the key id, so this makes sure of both halves.
    return Boolean((await this.getLlmIamCredentials(slug))?.secretAccessKey);
  }

  async hasLlmServiceAccountCredential(slug: string): Promise<boolean> {
    return Boolean((await this.getLlmServiceAccount(slug))?.serviceAccountJson);
  }

  isExpired(credential: Pick<StoredCredential, 'expiresAt' | 'refreshToken'>): boolean {
    // With an expiry of 12:00 this turns true just after 11:55. Zero counts as no expiry and goes
    // on to the rules below.
    if (credential.expiresAt) return Date.now() > credential.expiresAt - EXPIRY_MARGIN_MS;
    // With neither expiry nor refresh token, the token is taken to last, as there would be no way
    // to renew it. One that can be refreshed counts as expired instead.
    if (!credential.refreshToken) return false;
    debug('[CredentialManager] OAuth token missing expiresAt - treating as expired');
    return true;
  }

  checkHealth(readDefault: ReadDefaultConnection): Promise<CredentialHealthStatus> {
    return checkCredentialHealth(this, readDefault);
  }
}

let manager: CredentialManager | undefined;

export function getCredentialManager(): CredentialManager {
  // Created at the first call and then kept, so callers share the same backends and whatever these
  // hold in memory.
  manager ??= new CredentialManager();
  return manager;
}
