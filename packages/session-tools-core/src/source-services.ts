import type { ToolSourceConfig } from './source-config.ts';

export interface ToolSource {
  config: ToolSourceConfig;
}

export interface McpCheck {
  success: boolean;
  error?: string;
  needsAuth?: boolean;
  toolCount?: number;
  toolNames?: string[];
  serverName?: string;
  serverVersion?: string;
}

export interface HttpRequest {
  method: string;
  headers: Record<string, string>;
  body?: string;
  signal?: AbortSignal;
}

/** How tools reach the sources of their workspace. */
export interface SourceServices {
  credentialManager: {
    hasValidCredentials(source: ToolSource): Promise<boolean>;
    /** Whether the user has agreed to all that the source asks for now. */
    coversScopes(source: ToolSource): Promise<boolean>;
    /** Null also for one that has expired. */
    getToken(source: ToolSource): Promise<string | null>;
    refresh(source: ToolSource): Promise<string | null>;
  };
  /** Throws for an invalid one. */
  saveSourceConfig(config: ToolSourceConfig): void;
  isGoogleOAuthConfigured(source: ToolSource): boolean;
  /** The text without the keys that people write into the addresses and headers of a source. */
  hideSecrets(source: ToolSource, text: string): string;
  inferGoogleService(baseUrl?: string): string | undefined;
  inferSlackService(baseUrl?: string): string | undefined;
  inferMicrosoftService(baseUrl?: string): string | undefined;
  /** Starts the source's local server with its stored secrets. Never throws. */
  validateStdioMcpConnection(source: ToolSource): Promise<McpCheck>;
  /** Never throws. */
  validateMcpConnection(server: {
    url: string;
    headers?: Record<string, string>;
    accessToken?: string;
  }): Promise<McpCheck>;
  /** No header follows a redirect to another host. */
  sendApiRequest(url: string, request: HttpRequest): Promise<Response>;
}
