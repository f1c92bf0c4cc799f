import { kindOfPicture } from '../../backend/picture-kind.ts';
import type { AgentAttachment } from '../../backend/types.ts';
import type { PiImage, PiPrompt } from '../protocol.ts';

export const joinParts = (parts: (string | null | undefined)[]): string => parts.filter(Boolean).join('\n\n');

function toImage({ mimeType = '', base64: data }: AgentAttachment): PiImage | undefined {
  if (!data || !mimeType.startsWith('image/')) return undefined;
  const kind = kindOfPicture(data, mimeType);
  return kind && { type: 'image', data, mimeType: kind };
}

/** Also of a picture that the model is shown: it may be asked to crop it, and not every model sees pictures. */
function describe(attachment: AgentAttachment): string | undefined {
  const { name, mimeType = '', storedPath, markdownPath } = attachment;
  const place = storedPath ?? (toImage(attachment) ? undefined : attachment.path);
  if (mimeType.startsWith('image/') && place) return `[Attached image: ${name}]\n[Stored at: ${place}]`;
  if (!storedPath) return undefined;
  const kind = mimeType === 'application/pdf' ? 'PDF' : 'file';
  const markdown = markdownPath ? `\n[Markdown version: ${markdownPath}]` : '';
  return `[Attached ${kind}: ${name}]\n[Stored at: ${storedPath}]${markdown}`;
}

export function buildUserMessage(
  contextParts: string[],
  text: string,
  attachments: AgentAttachment[] = [],
): Pick<PiPrompt, 'message' | 'images'> {
  const images = attachments.flatMap((attachment) => toImage(attachment) ?? []);
  return {
    message: joinParts([...contextParts, ...attachments.map(describe), text]),
    ...(images.length > 0 && { images }),
  };
}

export function parseCompactCommand(message: string): { customInstructions?: string } | undefined {
  const match = /^\/compact(?:\s+(.*))?$/is.exec(message.trim());
  return match ? { customInstructions: match[1] } : undefined;
}
