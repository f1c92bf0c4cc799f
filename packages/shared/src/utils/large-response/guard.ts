/*
 * Decides whether a tool result may go to the agent as it is or has to be replaced by a message
 * about a saved file. The checks run in a fixed order: bytes that look binary, media inside JSON,
 * a text that is base64 as a whole, and at last the length. The first that applies gives the
 * message, and `undefined` tells the caller to pass the result on.
 */
import { extractBase64Binary } from './base64.ts';
import { chooseExtension, looksLikeBinary, typeLabel } from './binary.ts';
import { downloadName, saveBinaryResponse } from './files.ts';
import { extractAssetsFromStructuredJson, formatStructuredMediaExtractionMessage } from './json-assets.ts';
import { handleLargeResponse, type Summarize } from './long-text.ts';

export interface GuardOptions {
  sessionPath: string;
  toolName: string;
  /** Of a result in bytes, as its service names it. */
  mimeType?: string | null;
  /**
   * Together with the intent, this serves only to tell the summarizer what the call was about.
   */
  input?: unknown;
  intent?: string;
  summarize?: Summarize;
  contextWindow?: number;
}

const BINARY = { kind: 'Binary content', advice: 'Use the Read tool or reference this path to work with the file.' };
const ENCODED = {
  kind: 'Base64-encoded binary',
  advice: 'The tool result contained base64-encoded binary data which has been decoded and saved.',
};

function saveAndTell(
  { kind, advice }: typeof BINARY,
  { buffer, ext, mimeType }: { buffer: Buffer; ext: string; mimeType: string | null },
  { sessionPath, toolName }: GuardOptions,
): string {
  const saved = saveBinaryResponse(sessionPath, downloadName(toolName, ext), buffer, mimeType);
  // A failed save still gives a message, so the raw data is held back from the agent either way.
  if (saved.type === 'file_download_error') return `[${kind} detected but save failed: ${saved.error}]`;
  const details = `File: ${saved.path}\nSize: ${saved.sizeHuman}\nType: ${typeLabel(ext)}`;
  return `[${kind} detected and saved]\n\n${details}\n\n${advice}`;
}

/** What the agent gets in the place of a result that it cannot take in; nothing when the result may pass. */
export async function guardLargeResult(result: string | Buffer, options: GuardOptions): Promise<string | undefined> {
  const { sessionPath, toolName, mimeType, input, intent, summarize, contextWindow } = options;
  // The binary check works on bytes, so a string is judged by its UTF-8 form.
  const buffer = typeof result === 'string' ? Buffer.from(result) : result;
  if (looksLikeBinary(buffer)) {
    return saveAndTell(BINARY, { buffer, ext: chooseExtension(buffer, mimeType), mimeType: null }, options);
  }
  const text = result.toString();
  // Gives nothing for a text that isn't JSON or holds no media, and the later checks then get
  // their turn.
  const extraction = extractAssetsFromStructuredJson(text, sessionPath, toolName);
  if (extraction) return formatStructuredMediaExtractionMessage(extraction);
  const payload = extractBase64Binary(text);
  if (payload) return saveAndTell(ENCODED, payload, options);
  const context = { toolName, input, intent };
  // No outcome means that the text is within the token limit and may pass.
  return (await handleLargeResponse({ text, sessionPath, context, summarize, contextWindow }))?.message;
}
