import { join } from 'node:path';
import {
  basicAuthorization,
  buildHeaders,
  buildUrl,
  hideCredential,
  mergeHeaders,
  type ApiAuth,
} from '@velto/shared/sources/api/request';
import { secretFetch } from '@velto/shared/utils/network/secret-fetch';
import { parseTextRecord } from '@velto/shared/sources/credentials/api-credential';
import {
  baseMimeType,
  downloadName,
  fileLabel,
  fileStamp,
  saveBinaryResponse,
  writeNewFile,
} from '@velto/shared/utils/large-response';
import { readCredential, type BridgeSource } from './source.ts';
import type { ApiCall } from './tools.ts';

export const FETCH_TIMEOUT_MS = 30_000;
export const MAX_RESPONSE_SIZE = 60 * 1024;
const TEXT_MIME_TYPES = /^text\/|^application\/(json|xml|javascript)$|\+(json|xml)$/;

export interface Outcome {
  text: string;
  isError?: true;
}

export const failure = (text: string): Outcome => ({ text, isError: true });
export const isTextContentType = (type: string | null): boolean => !type || TEXT_MIME_TYPES.test(baseMimeType(type));

function basicHeader(credential: string): Record<string, string> {
  const { username, password } = parseTextRecord(credential);
  return { Authorization: basicAuthorization(username && password ? `${username}:${password}` : credential) };
}

async function send(source: BridgeSource, credential: string, { path, method, params = {} }: ApiCall) {
  const { authType, authScheme, headerName = 'X-API-Key', queryParam } = source;
  const auth = { type: authType as ApiAuth['type'], authScheme, headerName, queryParam };
  const basic = authType === 'basic' ? basicHeader(credential) : undefined;
  const headers = mergeHeaders(buildHeaders(auth, credential, source.defaultHeaders), basic);
  const body = method !== 'GET' && Object.keys(params).length > 0 ? JSON.stringify(params) : undefined;
  const url = buildUrl(source.baseUrl, path, method, params, auth, credential);
  // Only the head is timed: a large download may take as long as it needs.
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), FETCH_TIMEOUT_MS);
  return secretFetch(url, { method, headers, body, signal: controller.signal }).finally(() => clearTimeout(timer));
}

async function saveDownload(response: Response, sessionPath: string): Promise<Outcome> {
  const mimeType = response.headers.get('content-type');
  const saved = saveBinaryResponse(sessionPath, downloadName('download', '.bin'), await response.bytes(), mimeType);
  if (saved.type === 'file_download_error') return failure(saved.error);
  const text = JSON.stringify({ type: saved.type, path: saved.path, size: saved.size, mimeType }, null, 2);
  return response.ok ? { text } : failure(`API Error ${response.status}: ${text}`);
}

function saveLongText(text: string, name: string, sessionPath: string): Outcome {
  const head = `Response too large (${Math.round(text.length / 1024)}KB)`;
  try {
    const path = writeNewFile(join(sessionPath, 'responses'), `${fileStamp(23)}_${name}.txt`, text);
    return { text: `${head}. Full response saved to: ${path}\n\nPreview:\n${text.slice(0, 2_000)}...` };
  } catch (error) {
    const reason = `Failed to save response: ${(error as Error).message}`;
    return { text: `${head} and could not be saved: ${reason}\n\nTruncated response:\n${text.slice(0, 8_000)}...` };
  }
}

export async function executeApiTool(source: BridgeSource, call: ApiCall, sessionPath?: string): Promise<Outcome> {
  const credential = readCredential(source);
  if (!credential && source.authType !== 'none') {
    return failure(`Authentication required for ${source.name}. Please authenticate the source in Velto settings.`);
  }
  try {
    const response = await send(source, credential, call);
    const isText = isTextContentType(response.headers.get('content-type'));
    if (sessionPath && !isText) return await saveDownload(response, sessionPath);
    const text = hideCredential(await response.text(), credential);
    if (!response.ok) return failure(`API Error ${response.status}: ${text}`);
    if (!sessionPath || text.length <= MAX_RESPONSE_SIZE) return { text };
    return saveLongText(text, `${source.slug}_${fileLabel(call.path)}`, sessionPath);
  } catch (error) {
    const { name, message } = error as Error;
    if (name !== 'AbortError') return failure(`Request failed: ${hideCredential(message, credential)}`);
    return failure(`Request timed out after ${FETCH_TIMEOUT_MS / 1000} seconds. The API may be slow or unresponsive.`);
  }
}
