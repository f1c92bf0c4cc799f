/*
 * Fetches a published catalog and hands it on only after validation. The address is checked before
 * any request, then redirects are followed one at a time, the body is read up to a size limit, and
 * the parsed result goes through `validateCatalog`. Failures on the way end as undefined plus a
 * debug message, so callers need no error handling.
 */
import { debug } from '../utils/debug.ts';
import { safeJsonParse } from '../utils/disk/files.ts';
import type { Catalog } from './types.ts';
import { validateCatalog } from './validation.ts';

export const MAX_REMOTE_BYTES: number = 5 * 1024 * 1024;
/**
 * One signal spans all redirects and the reading of the body, so this limits the whole fetch, not
 * a single request.
 */
export const FETCH_TIMEOUT_MS = 10_000;
/**
 * Five redirects allow six requests; if the sixth answer redirects as well, the fetch fails.
 */
const MAX_REDIRECTS = 5;

/** Undefined when the address is refused or the fetch fails. */
export async function fetchRemoteCatalog(url: string): Promise<Catalog | undefined> {
  if (!URL.canParse(url)) {
    debug(`[catalog] remote URL is malformed: ${url}`);
    return undefined;
  }
  if (!isHttps(url)) {
    debug(`[catalog] refusing non-HTTPS remote URL: ${url}`);
    return undefined;
  }
  try {
    const response = await fetchOverHttps(url, AbortSignal.timeout(FETCH_TIMEOUT_MS));
    if (!response.ok) {
      debug(`[catalog] remote fetch returned HTTP ${response.status}`);
      await response.body?.cancel();
      return undefined;
    }
    const body = await readBody(response);
    return body && validateCatalog(safeJsonParse(body.toString('utf8')));
  } catch (error) {
    debug('[catalog] remote fetch failed:', error);
    return undefined;
  }
}

/** Follows redirects by hand, since the catalog names commands to run and must not come over a plain connection. */
async function fetchOverHttps(url: string, signal: AbortSignal): Promise<Response> {
  let address = url;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!isHttps(address)) throw new Error(`Redirected to a non-HTTPS address: ${address}`);
    const response = await fetch(address, { headers: { accept: 'application/json' }, redirect: 'manual', signal });
    // A 3xx answer without a Location, such as 304, is returned as it is and then fails the `ok`
    // check of the caller.
    const next = response.status >= 300 && response.status < 400 && response.headers.get('location');
    if (!next) return response;
    await response.body?.cancel();
    // A Location may be relative: "/v2.json" resolves against the address that sent it.
    address = new URL(next, address).href;
  }
  throw new Error('Too many redirects');
}

async function readBody(response: Response): Promise<Buffer | undefined> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    // Counted while reading, so an oversized body is given up early instead of being held in full.
    // Exactly 5 MiB still passes.
    if (size > MAX_REMOTE_BYTES) {
      debug(`[catalog] remote payload too large (${size} bytes) — ignoring`);
      return undefined;
    }
  }
  return Buffer.concat(chunks);
}

function isHttps(url: string): boolean {
  return new URL(url).protocol === 'https:';
}
