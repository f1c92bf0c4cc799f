import { saveBinaryResponse } from '../../../utils/large-response.ts';
import type { ProxyToolResult } from '../protocol.ts';

/**
 * Not every model sees pictures, and a result's picture never reaches the chat: with a file, the user can be shown it.
 */
export function withSavedScreenshot(result: ProxyToolResult, sessionPath: string): ProxyToolResult {
  if (!result.image) return result;
  const { data, mimeType } = result.image;
  const bytes = Buffer.from(data, 'base64');
  const name = `browser-screenshot.${mimeType === 'image/jpeg' ? 'jpg' : 'png'}`;
  const saved = saveBinaryResponse(sessionPath, name, bytes, mimeType);
  const note =
    saved.type === 'file_download'
      ? `Saved screenshot: ${saved.path}\n\n${previewBlock(saved.path)}`
      : `\n[Screenshot captured (${Math.round(bytes.length / 1024)}KB ${mimeType}) but failed to save: ${saved.error}]`;
  return { ...result, content: `${result.content}\n${note}` };
}

const previewBlock = (src: string) =>
  ['```image-preview', JSON.stringify({ src, title: 'Browser Screenshot' }, null, 2), '```'].join('\n');
