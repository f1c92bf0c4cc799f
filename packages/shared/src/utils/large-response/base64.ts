import { detectExtensionFromMagic, getMimeExtension, isBinaryMime, looksLikeBinary } from './binary.ts';

export const MIN_BASE64_LENGTH = 256;
export const MIN_DECODED_SIZE = 128;
export const DATA_URL_RE = /^data:([^;,]+);base64,(.+)$/s;

const NOT_BASE64 = /[^A-Za-z0-9+/=_\r\n-]/;

interface Base64Payload {
  buffer: Buffer;
  /** With its dot; empty when unknown. */
  ext: string;
  mimeType: string | null;
  source: 'data-url' | 'raw-base64';
}

function decode(text: string): Buffer | undefined {
  if (NOT_BASE64.test(text)) return undefined;
  const buffer = Buffer.from(text, 'base64');
  return buffer.length >= MIN_DECODED_SIZE ? buffer : undefined;
}

export function extractBase64Binary(text: string): Base64Payload | undefined {
  if (text.length < MIN_BASE64_LENGTH) return undefined;
  const trimmed = text.trim();
  const [, mimeType, data] = DATA_URL_RE.exec(trimmed) ?? [];
  if (mimeType && data) {
    const buffer = isBinaryMime(mimeType) ? decode(data) : undefined;
    return buffer && { buffer, ext: getMimeExtension(mimeType, buffer), mimeType, source: 'data-url' };
  }
  // Tokens, cursors and hashes decode as well, and the agent needs them as they are: only a known kind of file counts.
  const ext = detectExtensionFromMagic(Buffer.from(trimmed.slice(0, 16), 'base64'));
  const buffer = ext ? decode(trimmed) : undefined;
  if (!buffer || (ext !== '.pdf' && !looksLikeBinary(buffer))) return undefined;
  return { buffer, ext, mimeType: null, source: 'raw-base64' };
}
