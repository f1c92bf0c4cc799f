import { isRecord } from '../utils/is-record.ts';

type Fields = Record<string, unknown>;

export interface Stripped {
  config: Fields;
  warnings: string[];
}

const SECRET_HEADER_PATTERNS = [/^authorization$/i, /^proxy-authorization$/i, /api[-_]?key/i];

/** A source's configuration without what would give its access away, as a source that still waits for a sign-in. */
export function sanitizeSourceConfig(original: Fields): Stripped {
  const config = structuredClone(original);
  const warnings: string[] = [];
  const mcp = isRecord(config.mcp) ? config.mcp : {};
  const api = isRecord(config.api) ? config.api : {};
  const strip = (owner: Fields, key: string, what: string) => {
    delete owner[key];
    warnings.push(`Source '${String(config.slug)}': stripped ${what}`);
  };

  config.isAuthenticated = false;
  delete config.connectionError;
  delete config.said;
  delete config.lastTestedAt;
  const authType = mcp.authType || api.authType;
  if (authType && authType !== 'none') config.connectionStatus = 'needs_auth';
  else delete config.connectionStatus;

  if (api.googleOAuthClientSecret != null) strip(api, 'googleOAuthClientSecret', 'googleOAuthClientSecret');
  if (isRecord(api.oauth) && api.oauth.clientSecret != null) strip(api.oauth, 'clientSecret', 'api.oauth.clientSecret');
  if (hasKeys(mcp.env)) strip(mcp, 'env', 'mcp.env (may contain secrets)');
  if (hasKeys(mcp.headers)) strip(mcp, 'headers', 'mcp.headers (may contain auth tokens)');
  if (hasKeys(api.defaultHeaders)) strip(api, 'defaultHeaders', 'api.defaultHeaders (may contain auth tokens)');
  return { config, warnings };
}

/** An automation without the credentials of its webhooks. */
export function sanitizeAutomationMatcher(original: Fields, label: string): { matcher: Fields; warnings: string[] } {
  const matcher = structuredClone(original);
  const warnings: string[] = [];
  const actions: unknown[] = Array.isArray(matcher.actions) ? matcher.actions : [];
  for (const action of actions) {
    if (!isRecord(action) || action.type !== 'webhook') continue;
    if (action.auth) {
      delete action.auth;
      warnings.push(`Automation '${label}': stripped webhook auth credentials`);
    }
    for (const name of stripSecretHeaders(action)) {
      warnings.push(`Automation '${label}': stripped webhook header '${name}'`);
    }
  }
  return { matcher, warnings };
}

function stripSecretHeaders(action: Fields): string[] {
  const { headers } = action;
  if (!isRecord(headers)) return [];
  const isSecret = (name: string) => SECRET_HEADER_PATTERNS.some((pattern) => pattern.test(name));
  const names = Object.keys(headers).filter((name) => isSecret(name) && !isTemplate(headers[name]));
  for (const name of names) delete headers[name];
  if (Object.keys(headers).length === 0) delete action.headers;
  return names;
}

/** "Bearer $TOKEN" names a secret that lies elsewhere; in "pa$word" the dollar sign is part of one. */
function isTemplate(value: unknown): boolean {
  return typeof value === 'string' && /^(?:[A-Za-z]+ )?(?:\$[A-Za-z_]\w*|\$\{[A-Za-z_]\w*\})$/.test(value.trim());
}

function hasKeys(value: unknown): boolean {
  return isRecord(value) && Object.keys(value).length > 0;
}
