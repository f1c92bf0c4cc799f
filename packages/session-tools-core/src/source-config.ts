/**
 * Describes the settings of a source that tools read, with one optional block for each kind of
 * source. The type decides which block counts: receiversOf in source-helpers.ts takes addresses
 * from mcp when it is "mcp" and otherwise from api, even if both are there.
 */
type TextMap = Record<string, string>;

export interface ToolApiConfig {
  baseUrl: string;
  authType?: 'bearer' | 'header' | 'query' | 'basic' | 'oauth' | 'none';
  authScheme?: string;
  headerName?: string;
  headerNames?: string[];
  queryParam?: string;
  defaultHeaders?: TextMap;
  oauth?: { tokenUrl: string };
  /**
   * Resolved against baseUrl with a slash added: for a base ending in /v1, "renew" gives
   * /v1/renew, but "/renew" drops the /v1.
   */
  renewEndpoint?: { path: string };
  testEndpoint?: { method: string; path: string; body?: unknown; headers?: TextMap };
  googleService?: string;
  googleOAuthClientId?: string;
  googleOAuthClientSecret?: string;
  slackService?: string;
  microsoftService?: string;
}

interface ToolMcpConfig {
  transport?: 'http' | 'sse' | 'stdio';
  url?: string;
  authType?: 'oauth' | 'bearer' | 'none';
  headers?: TextMap;
  headerNames?: string[];
  command?: string;
  args?: string[];
  env?: TextMap;
}

/** A source's configuration as far as tools read it. */
export interface ToolSourceConfig {
  slug: string;
  name: string;
  type: string;
  provider?: string;
  enabled?: boolean;
  tagline?: string;
  /** The tagline's name in old files. */
  description?: string;
  icon?: string;
  api?: ToolApiConfig;
  mcp?: ToolMcpConfig;
  local?: { path: string };
  browser?: { startUrl: string; signedInMarker?: string };
  isAuthenticated?: boolean;
  connectionStatus?: 'connected' | 'needs_auth' | 'failed' | 'untested' | 'local_disabled';
  connectionError?: string;
  lastTestedAt?: number;
  updatedAt?: number;
}
