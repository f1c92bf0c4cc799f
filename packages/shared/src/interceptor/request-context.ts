import { zstdDecompressSync } from 'node:zlib';
import { headerPairs } from '../utils/redact-secrets.ts';

export type FetchInput = string | URL | Request;

/** The runtime has several classes for requests, so none is asked for by name. */
const asRequest = (input: FetchInput): Request | undefined =>
  typeof input === 'object' && 'url' in input ? input : undefined;

export const urlOf = (input: FetchInput): string => asRequest(input)?.url ?? String(input);

export const methodOf = (input: FetchInput, options?: RequestInit): string =>
  (options?.method ?? asRequest(input)?.method ?? 'GET').toUpperCase();

export const headersOf = (input: FetchInput, options?: RequestInit): unknown =>
  options?.headers ?? asRequest(input)?.headers;

/** The request's text, and the options with which a changed text can be sent. */
export async function resolveRequestContext(
  input: FetchInput,
  options: RequestInit = {},
): Promise<{ bodyText?: string; options: RequestInit }> {
  if (typeof options.body === 'string') return { bodyText: options.body, options };
  if (options.body instanceof Uint8Array) return readCompressed(options.body, options);
  const request = asRequest(input);
  if (!request || options.body) return { options };
  try {
    const bodyText = await request.clone().text();
    const { method, headers } = { method: request.method, headers: request.headers, ...options };
    return { bodyText, options: { method, headers, body: bodyText } };
  } catch {
    return { options };
  }
}

/** One provider's requests come compressed; they are sent on as plain text, which it takes as well. */
function readCompressed(body: Uint8Array, options: RequestInit): { bodyText?: string; options: RequestInit } {
  const encoding = headerPairs(options.headers).find(([name]) => name.toLowerCase() === 'content-encoding')?.[1];
  if (encoding !== 'zstd') return { options };
  return { bodyText: zstdDecompressSync(body).toString('utf8'), options: withoutHeader(options, 'content-encoding') };
}

export function withoutHeader(options: RequestInit, dropped: string): RequestInit {
  const pairs = headerPairs(options.headers);
  const kept = pairs.filter(([name]) => name.toLowerCase() !== dropped);
  return kept.length === pairs.length ? options : { ...options, headers: Object.fromEntries(kept) };
}
