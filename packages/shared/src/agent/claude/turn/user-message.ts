/*
 * Builds what is sent to the model for one user turn, either as a single text or as an SDK message
 * made of content blocks. Both forms keep the same order: context first, then attachments, then
 * the user's own words.
 */
import { kindOfPicture } from '../../backend/picture-kind.ts';
import type { AgentAttachment } from '../../backend/types.ts';
import type { SdkUserContent, SDKUserMessage } from '../sdk-types.ts';

type ContentBlock = SdkUserContent[number];

const text = (value: string): ContentBlock => ({ type: 'text', text: value });

function attachmentLines({ name, storedPath, markdownPath }: AgentAttachment): string | undefined {
  if (!storedPath) return undefined;
  const lines = [`[Attached file: ${name}]`, `[Stored at: ${storedPath}]`];
  return [...lines, ...(markdownPath ? [`[Markdown version: ${markdownPath}]`] : [])].join('\n');
}

/**
 * Undefined for an attachment without data, and for one that is neither a PDF nor a picture whose
 * kind is known; such a file reaches the model only through its path lines.
 */
function contentBlock({ type, base64: data, mimeType }: AgentAttachment): ContentBlock | undefined {
  if (!data) return undefined;
  if (type === 'pdf') return { type: 'document', source: { type: 'base64', media_type: 'application/pdf', data } };
  const mediaType = type === 'image' ? kindOfPicture(data, mimeType) : undefined;
  return mediaType && { type: 'image', source: { type: 'base64', media_type: mediaType, data } };
}

export function buildTextPrompt(contextParts: string[], message: string, attachments: AgentAttachment[] = []): string {
  // An attachment without a stored path yields undefined, which the filter drops together with
  // empty strings, so no stray blank lines are joined in.
  return [...contextParts, ...attachments.map(attachmentLines), message].filter(Boolean).join('\n\n');
}

export function buildSDKUserMessage(
  contextParts: string[],
  message: string,
  attachments: AgentAttachment[] = [],
): SDKUserMessage {
  // One attachment gives up to two blocks, with the path lines directly before the content they
  // name.
  const attached = attachments.flatMap((attachment) => {
    const lines = attachmentLines(attachment);
    return [lines && text(lines), contentBlock(attachment)].filter((block) => block !== undefined && block !== '');
  }) as ContentBlock[];
  // A message of blanks alone adds no block, so attachments can be sent without words.
  const content = [...contextParts.map(text), ...attached, ...(message.trim() ? [text(message)] : [])];
  // With a session id here and a resumed session, the SDK answers with nothing.
  return { type: 'user', message: { role: 'user', content }, parent_tool_use_id: null, session_id: '' };
}
