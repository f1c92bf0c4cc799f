import type { ApiAdapter } from './adapters/api-adapter.ts';
import { captureApiError } from './api-error.ts';
import { DEBUG, debugLog } from './debug-log.ts';
import { headerPairs, isTokenEndpoint, redactHeader } from '../utils/redact-secrets.ts';

const NEXT = ' \\\n  ';
const BODY_LIMIT = 5000;

export const headersToCurl = (headers: unknown): string =>
  headerPairs(headers)
    .map(redactHeader)
    .map(([name, value]) => `-H '${name}: ${value}'`)
    .join(NEXT);

/** The request as a command line, for a look at what was sent. */
export function toCurl(url: string, options: RequestInit = {}): string {
  const parts = [`curl -X ${(options.method ?? 'GET').toUpperCase()}`, headersToCurl(options.headers)];
  if (typeof options.body === 'string') {
    const body = isTokenEndpoint(url) ? '[REDACTED]' : options.body.replaceAll("'", `'\\''`);
    parts.push(`-d '${body}'`);
  }
  return [...parts, `'${url}'`].filter(Boolean).join(NEXT);
}

/** Looks at copies only: the response it gives back is unread. */
export async function logResponse(
  response: Response,
  url: string,
  startedAt: number,
  adapter?: ApiAdapter,
): Promise<Response> {
  const duration = Date.now() - startedAt;
  if (adapter) await captureApiError(response, url);
  if (!DEBUG) return response;
  debugLog(`\n← RESPONSE ${response.status} ${response.statusText} (${duration}ms)`);
  debugLog(`  URL: ${url}`);
  debugLog('  Headers:', Object.fromEntries(headerPairs(response.headers).map(redactHeader)));
  await logBody(response, url);
  return response;
}

async function logBody(response: Response, url: string): Promise<void> {
  if (response.headers.get('content-type')?.includes('text/event-stream')) {
    return debugLog('  Body: [SSE stream - not logged]');
  }
  if (isTokenEndpoint(url)) return debugLog('  Body: [REDACTED]');
  try {
    const text = await response.clone().text();
    if (text.length <= BODY_LIMIT) debugLog(`  Body:\n${text}`);
    else debugLog(`  Body (truncated to ${BODY_LIMIT} chars):\n${text.slice(0, BODY_LIMIT)}...`);
  } catch (error) {
    debugLog('  Body: [failed to read]', error);
  }
}
