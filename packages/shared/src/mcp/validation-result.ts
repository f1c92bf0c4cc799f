/**
 * What a server's test found; `tools` may accompany a failure, when only property names were
 * rejected.
 */
export interface McpValidationResult {
  success: boolean;
  error?: string;
  errorType?: 'failed' | 'needs-auth' | 'pending' | 'invalid-schema' | 'unknown';
  serverInfo?: { name: string; version: string };
  tools?: string[];
  invalidProperties?: { toolName: string; propertyPath: string; propertyKey: string }[];
}
