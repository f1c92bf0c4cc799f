/*
 * Renders a request as a multi-line curl command, with each header passed through redactHeader and
 * the body for a token endpoint replaced.
 */
import { headerPairs, isTokenEndpoint, redactHeader } from '../utils/redact-secrets.ts';

const NEXT = ' \\\n  ';

export const headersToCurl = (headers: unknown): string =>
  headerPairs(headers)
    .map(redactHeader)
    .map(([name, value]) => `-H '${name}: ${value}'`)
    .join(NEXT);

/** The request as a command line, for a look at what was sent. */
export function toCurl(url: string, options: RequestInit = {}): string {
  const parts = [`curl -X ${(options.method ?? 'GET').toUpperCase()}`, headersToCurl(options.headers)];
  if (typeof options.body === 'string') {
    // A single quote closes the shell string, adds an escaped quote and opens it again.
    const body = isTokenEndpoint(url) ? '[REDACTED]' : options.body.replaceAll("'", `'\\''`);
    parts.push(`-d '${body}'`);
  }
  return [...parts, `'${url}'`].filter(Boolean).join(NEXT);
}
