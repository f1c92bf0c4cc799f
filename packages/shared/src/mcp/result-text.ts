import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { detectExtensionFromMagic, downloadName, saveBinaryResponse } from '../utils/large-response.ts';

type Block = CallToolResult['content'][number];

/** A tool's result as one text. Pictures and sounds become files, where the session has a folder for them. */
export function resultText(result: CallToolResult, proxyName: string, sessionPath?: string): string {
  const parts = (result.content ?? []).flatMap((block) => blockText(block, proxyName, sessionPath) ?? []);
  return parts.length > 0 ? parts.join('\n') : JSON.stringify(result);
}

function blockText(block: Block, proxyName: string, sessionPath?: string): string | undefined {
  if (block.type === 'text') return block.text;
  if ((block.type !== 'image' && block.type !== 'audio') || !block.data || !sessionPath) return undefined;
  const bytes = Buffer.from(block.data, 'base64');
  const name = downloadName(proxyName, detectExtensionFromMagic(bytes) || '.bin');
  const saved = saveBinaryResponse(sessionPath, name, bytes, block.mimeType);
  if (saved.type !== 'file_download') return undefined;
  return `[${block.type === 'image' ? 'Image' : 'Audio'} saved: ${saved.path} (${saved.sizeHuman})]`;
}
