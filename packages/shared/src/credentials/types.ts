/** Joins the parts of an account key. Nothing is escaped, so a part that contains it cannot be listed back. */
export const CREDENTIAL_DELIMITER = '::';

export const LLM_CREDENTIAL_TYPES = ['llm_api_key', 'llm_oauth', 'llm_iam', 'llm_service_account'] as const;
export const SOURCE_CREDENTIAL_TYPES = [
  'source_oauth',
  'source_bearer',
  'source_apikey',
  'source_basic',
  'source_env',
  'source_client',
] as const;
export const MESSAGING_CREDENTIAL_TYPES = ['messaging_bearer'] as const;
export const TRIGGER_CREDENTIAL_TYPES = ['trigger_secret'] as const;

export const VALID_CREDENTIAL_TYPES = [
  'anthropic_api_key',
  'claude_oauth',
  ...LLM_CREDENTIAL_TYPES,
  'workspace_oauth',
  ...SOURCE_CREDENTIAL_TYPES,
  ...MESSAGING_CREDENTIAL_TYPES,
  ...TRIGGER_CREDENTIAL_TYPES,
] as const;

export type CredentialType = (typeof VALID_CREDENTIAL_TYPES)[number];
export type LlmCredentialType = (typeof LLM_CREDENTIAL_TYPES)[number];
export type SourceCredentialType = (typeof SOURCE_CREDENTIAL_TYPES)[number];

/** The name of one stored secret. Fields that the type does not use are ignored. */
export interface CredentialId {
  type: CredentialType;
  /** LLM types. */
  connectionSlug?: string;
  /** Workspace, source, messaging and trigger types. */
  workspaceId?: string;
  /** The source's slug; source types. */
  sourceId?: string;
  /** The platform of a messaging credential, or the id of a trigger. */
  name?: string;
}

/** One secret with what belongs to it. The store keeps it exactly as given and interprets none of it. */
export interface StoredCredential {
  /** The secret itself; a structured secret is a JSON text of its owner's choice. */
  value: string;
  refreshToken?: string;
  /** Who gave out the refresh token, and alone may see it again. */
  tokenEndpoint?: string;
  /** Milliseconds since the epoch. */
  expiresAt?: number;
  idToken?: string;
  /** Where a Claude sign-in came from: "native" for our own, "cli" for one taken from a command-line program. */
  source?: string;
  /** The connection that the shared Claude sign-in belongs to. */
  connectionSlug?: string;
  /** Whom it may be sent to. */
  servers?: string[];
  tokenType?: string;
  /** What the user was asked for at the sign-in. */
  scopes?: readonly string[];
  clientId?: string;
  clientSecret?: string;
  clientAuthMethod?: string;
  awsAccessKeyId?: string;
  awsRegion?: string;
  awsSessionToken?: string;
  gcpProjectId?: string;
  gcpRegion?: string;
  serviceAccountEmail?: string;
}

/** Keeps the ids whose fields equal every filter field that is given and not empty. */
export interface CredentialListFilter {
  type?: CredentialType;
  workspaceId?: string;
  name?: string;
}

export type CredentialHealthIssueType = 'decryption_failed' | 'file_corrupted' | 'no_default_credentials';

export interface CredentialHealthIssue {
  type: CredentialHealthIssueType;
  message: string;
  /** Text of the underlying error. */
  error?: string;
}

export interface CredentialHealthStatus {
  healthy: boolean;
  issues: CredentialHealthIssue[];
}

const among = <T extends string>(list: readonly T[]) => {
  const members = new Set<string>(list);
  return (type: string): type is T => members.has(type);
};

export const isValidCredentialType = among(VALID_CREDENTIAL_TYPES);
export const isLlmCredential = among(LLM_CREDENTIAL_TYPES);
export const isSourceCredential = among(SOURCE_CREDENTIAL_TYPES);
export const isMessagingCredential = among(MESSAGING_CREDENTIAL_TYPES);
export const isTriggerCredential = among(TRIGGER_CREDENTIAL_TYPES);

type ScopeField = 'connectionSlug' | 'workspaceId' | 'sourceId' | 'name';

function scopeFields(type: CredentialType): readonly ScopeField[] {
  if (isLlmCredential(type)) return ['connectionSlug'];
  if (type === 'workspace_oauth') return ['workspaceId'];
  if (isSourceCredential(type)) return ['workspaceId', 'sourceId'];
  if (isMessagingCredential(type) || isTriggerCredential(type)) return ['workspaceId', 'name'];
  return [];
}

/** The key under which the store keeps a secret: "llm_api_key::my-connection", or "…::global" without a whole scope. */
export function credentialIdToAccount(id: CredentialId): string {
  const scope = scopeFields(id.type).map((field) => id[field]);
  const parts = scope.length > 0 && scope.every(Boolean) ? scope : ['global'];
  return [id.type, ...parts].join(CREDENTIAL_DELIMITER);
}

export function accountToCredentialId(account: string): CredentialId | null {
  const [type, ...scope] = account.split(CREDENTIAL_DELIMITER);
  if (!type || !isValidCredentialType(type)) return null;
  const fields = scopeFields(type);
  if (fields.length > 0 && fields.length === scope.length) {
    const id: CredentialId = { type };
    fields.forEach((field, index) => (id[field] = scope[index]));
    return id;
  }
  return scope.length === 1 && scope[0] === 'global' ? { type } : null;
}

/** How a connection signs in, which says what secret it needs. */
export type LlmAuthType =
  | 'api_key'
  | 'api_key_with_endpoint'
  | 'bearer_token'
  | 'oauth'
  | 'iam_credentials'
  | 'service_account_file'
  | 'environment'
  | 'none';
