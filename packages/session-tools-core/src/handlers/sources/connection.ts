import type { SourceServices } from '../../source-services.ts';
import type { ToolSourceConfig } from '../../types.ts';

/** With neither `success` nor `error` the service answered, but not as hoped. */
export interface ConnectionResult {
  lines: string[];
  success?: boolean;
  error?: string;
  /** The service answered that it wants another key, or one at all. */
  isRefused?: boolean;
}

export const passed = (...lines: string[]): ConnectionResult => ({ lines, success: true });
export const failed = (error: string, ...lines: string[]): ConnectionResult => ({ lines, error });

/** A credential that cannot be read is left out of the test. */
export async function usableToken({ credentialManager }: SourceServices, config: ToolSourceConfig) {
  try {
    return (await credentialManager.getToken({ config })) ?? (await credentialManager.refresh({ config }));
  } catch {
    return null;
  }
}

export function parseFields(json: string): Record<string, string> | undefined {
  try {
    const parsed: unknown = JSON.parse(json);
    return typeof parsed === 'object' && parsed !== null ? (parsed as Record<string, string>) : undefined;
  } catch {
    return undefined;
  }
}

/** What a failure says is saved and shown to the model, and may quote the credential. */
export function withoutToken(text: string, token: string | null): string {
  if (!token) return text;
  const secrets = [token, encodeURIComponent(token), ...Object.values(parseFields(token) ?? {})].map(String);
  return secrets
    .filter(({ length }) => length > 5)
    .reduce((rest, secret) => rest.replaceAll(secret, '[REDACTED]'), text);
}
