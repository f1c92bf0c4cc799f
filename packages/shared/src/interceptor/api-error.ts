/*
 * Turns a failed answer into one readable message and stores it with the status for the host. A
 * JSON body supplies its own message, an HTML page is replaced by a hint about the network, and
 * other text is kept as it is. An empty body falls back to the status text or, for a 400, to
 * counts from the last request.
 */
import { isRecord } from '../utils/is-record.ts';
import { debugLog, printValue } from './debug-log.ts';
import { parseObject } from './metadata-fields.ts';
import { getProxyForUrl, redactProxyUrl } from './proxy.ts';
import { getLastOutgoingRequest } from './request-summary.ts';
import { setStoredError } from './stored-error.ts';

/** Keeps what a failed answer says where the host finds it; the answer itself stays unread. */
export async function captureApiError(response: Response, url: string, folder?: string): Promise<void> {
  const { status, statusText } = response;
  if (status < 400) return;
  debugLog(`[Attempting to capture error for ${status} response]`);
  // Set beforehand, so that an answer whose body breaks off while it is read is still stored with
  // its status text.
  let message = statusText;
  try {
    message = explain(await response.clone().text(), response, url);
    debugLog(`[Captured API error: ${status} ${message}]`);
  } catch (error) {
    debugLog(`[Error reading body, capturing basic info: ${String(error)}]`);
  }
  setStoredError({ status, statusText, message, timestamp: Date.now() }, folder);
}

function explain(text: string, { status, statusText }: Response, url: string): string {
  // The bracket gives false for other statuses and undefined when no request is remembered; either
  // way `||` goes on to the status text.
  if (!text.trim()) return (status === 400 && explainEmptyRefusal(url)) || statusText;
  const body = parseObject(text);
  if (body) {
    const nested = isRecord(body.error) ? body.error.message : undefined;
    // `||` passes over empty messages too: `{"error":{"message":""},"message":"Busy"}` gives
    // `Busy`. A message that is an object is written as JSON.
    return printValue(nested || body.message || statusText);
  }
  if (!text.trimStart().startsWith('<')) return text;
  debugLog('[Detected HTML error response — replaced raw HTML with clean message]');
  return explainPage(status, getProxyForUrl(url));
}

function explainPage(status: number, proxy: string | undefined): string {
  const found = `Received an unexpected HTML error page (HTTP ${status}) instead of a JSON API response.`;
  if (!proxy) return `${found} This could be caused by a firewall, captive portal, or network issue.`;
  // A proxy address can contain a user name and password, and this text is both logged and stored.
  const blamed = `your network proxy (${redactProxyUrl(proxy)})`;
  return `${found} This may be caused by ${blamed}. Check your proxy settings in Settings > Network.`;
}

function explainEmptyRefusal(url: string): string | undefined {
  const request = getLastOutgoingRequest(url);
  if (!request) return undefined;
  const { toolCallIds, toolResults, historyLength } = request;
  const message =
    'Endpoint rejected the request with no body (no obvious shape problem). Last request: ' +
    `${toolCallIds.length} tool call(s), ${toolResults} tool result(s), ${historyLength} history entries. ` +
    'Try a different endpoint.';
  debugLog(`[Empty-body 400 enriched: ${message}]`);
  return message;
}
