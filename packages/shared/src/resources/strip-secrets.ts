/*
 * Removes credentials from source configurations and automation matchers, and names each removed
 * field in a warning without its value. Both exported functions edit a structured clone, so the
 * caller's object stays as it was. Fields known by name go first; a detector imported from
 * elsewhere then handles the rest, and a comparison of before and after tells which fields to
 * report.
 */
import { isDeepStrictEqual } from 'node:util';
import { withoutInlineSecrets } from '../sources/inline-secrets.ts';
import { isRecord } from '../utils/is-record.ts';
import { withoutWebhookSecrets } from '../automations/webhooks/hidden-secrets.ts';

type Fields = Record<string, unknown>;

export interface Stripped {
  config: Fields;
  warnings: string[];
}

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

  // Connection state is reset without a warning; only what goes through `strip` or the detector is
  // reported.
  config.isAuthenticated = false;
  delete config.connectionError;
  delete config.said;
  delete config.lastTestedAt;
  // The type in `mcp` comes before the one in `api`. With 'none', or no type in either block, the
  // status is removed instead of set.
  const authType = mcp.authType || api.authType;
  if (authType && authType !== 'none') config.connectionStatus = 'needs_auth';
  else delete config.connectionStatus;

  // Null and absent values are passed over, while an empty string is still deleted and reported.
  if (api.googleOAuthClientSecret != null) strip(api, 'googleOAuthClientSecret', 'googleOAuthClientSecret');
  if (isRecord(api.oauth) && api.oauth.clientSecret != null) strip(api.oauth, 'clientSecret', 'api.oauth.clientSecret');
  // These maps go as a whole, since the secret may stand under any name. An empty map stays and
  // gives no warning.
  if (hasKeys(mcp.env)) strip(mcp, 'env', 'mcp.env (may contain secrets)');
  if (hasKeys(mcp.headers)) strip(mcp, 'headers', 'mcp.headers (may contain auth tokens)');
  if (hasKeys(api.defaultHeaders)) strip(api, 'defaultHeaders', 'api.defaultHeaders (may contain auth tokens)');

  // Has to follow the deletions above: `config` is the "before" of the comparison, so a field
  // already stripped isn't reported a second time.
  const open = withoutInlineSecrets(config);
  for (const block of ['mcp', 'api', 'browser'] as const) {
    for (const field of changedFields(config[block], open[block])) {
      warnings.push(`Source '${String(config.slug)}': stripped secrets in ${block}.${field}`);
    }
  }
  return { config: open, warnings };
}

/**
 * Compares only the first level, so a change deep inside `mcp.a.b` is reported as `a`. A block
 * missing on either side gives no names.
 */
function changedFields(before: unknown, after: unknown): string[] {
  if (!isRecord(before) || !isRecord(after)) return [];
  return Object.keys(before).filter((field) => !isDeepStrictEqual(before[field], after[field]));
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
    // `open` serves as a pattern: headers, url and body are brought into line with it, and the
    // action itself stays in the matcher.
    const open = withoutWebhookSecrets(action);
    for (const name of stripChangedHeaders(action, open)) {
      warnings.push(`Automation '${label}': stripped webhook header '${name}'`);
    }
    for (const field of ['url', 'body']) {
      if (isDeepStrictEqual(action[field], open[field])) continue;
      action[field] = open[field];
      warnings.push(`Automation '${label}': stripped secrets in the webhook's ${field}`);
    }
  }
  return { matcher, warnings };
}

/**
 * Deletes a changed header entirely, where url and body take over the cleaned value. If only the
 * first of `Authorization` and `Accept` changed, `Accept` remains; when none remain, `headers`
 * goes too.
 */
function stripChangedHeaders(action: Fields, open: Fields): string[] {
  const { headers } = action;
  if (!isRecord(headers)) return [];
  const names = changedFields(headers, open.headers);
  for (const name of names) delete headers[name];
  if (Object.keys(headers).length === 0) delete action.headers;
  return names;
}

function hasKeys(value: unknown): boolean {
  return isRecord(value) && Object.keys(value).length > 0;
}
