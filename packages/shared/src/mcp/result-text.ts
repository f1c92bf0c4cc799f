import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { chooseExtension, downloadName, saveBinaryResponse } from '../utils/large-response.ts';

type Block = CallToolResult['content'][number];

/**
 * A tool's result as one text. Pictures, sounds and other bytes become files, where the session has a folder for them.
 */
export function resultText(result: CallToolResult, proxyName: string, sessionPath?: string): string {
  const parts = (result.content ?? []).flatMap((block) => blockText(block, proxyName, sessionPath) ?? []);
  return parts.length > 0 ? parts.join('\n') : JSON.stringify(result);
}

function blockText(block: Block, proxyName: string, sessionPath?: string): string | undefined {
  switch (block.type) {
    case 'text':
      return block.text;
    case 'image':
      return savedFile('Image', block, proxyName, sessionPath);
    case 'audio':
      return savedFile('Audio', block, proxyName, sessionPath);
    case 'resource_link':
      return [`[${block.title ?? block.name}] ${block.uri}`, block.description].filter(Boolean).join('\n');
    // Often the answer itself, such as the file that was asked for, beside a text that only says "done".
    case 'resource': {
      const { uri, mimeType } = block.resource;
      if ('text' in block.resource) return `[${uri}]\n${block.resource.text}`;
      return savedFile(uri, { data: block.resource.blob, mimeType }, proxyName, sessionPath);
    }
  }
}

function savedFile(
  what: string,
  { data, mimeType }: { data: string; mimeType?: string },
  proxyName: string,
  sessionPath?: string,
): string | undefined {
  if (!data || !sessionPath) return undefined;
  const bytes = Buffer.from(data, 'base64');
  const name = downloadName(proxyName, chooseExtension(bytes, mimeType));
  const saved = saveBinaryResponse(sessionPath, name, bytes, mimeType ?? null);
  return saved.type === 'file_download' ? `[${what} saved: ${saved.path} (${saved.sizeHuman})]` : undefined;
}
