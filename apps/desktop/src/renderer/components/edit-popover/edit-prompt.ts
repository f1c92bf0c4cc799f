import type { ContentBadge } from '@velto/core/index';
import { isWordlessCommand } from '@velto/core/wordless-command';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import type { EditContext } from './edit-config.ts';

export interface EditPrompt {
  prompt: string;
  badges: ContentBadge[];
}

/** The block comes last, so that the offsets of mentions hold; a badge stands for it in the user's bubble. */
export function buildEditPrompt(
  { label, filePath, context }: EditContext,
  message: string,
  displayLabel?: string,
): EditPrompt {
  if (isWordlessCommand(message)) return { prompt: message, badges: [] };
  const facts = [`What: ${label}`, `Path: ${filePath}`, context].filter(Boolean).join('\n');
  const rawText = `<edit_request>\n${facts.replaceAll('</edit_request>', '')}\n</edit_request>`;
  const prompt = `${message}\n${rawText}`;
  const badge = {
    type: 'context',
    label: displayLabel ?? label,
    rawText,
    start: message.length + 1,
    end: prompt.length,
  };
  return { prompt, badges: [badge] };
}

/** A link that starts an ordinary chat with the prompt. */
export function buildEditLink({ prompt, badges }: EditPrompt, options: CreateSessionOptions): string {
  const query = {
    input: prompt,
    send: 'true',
    mode: options.permissionMode,
    badges: JSON.stringify(badges),
    workdir: options.workingDirectory,
    model: options.model,
    systemPrompt: options.systemPromptPreset,
  };
  const pairs = Object.entries(query).flatMap(([key, value]) => (value ? [`${key}=${encodeURIComponent(value)}`] : []));
  return `velto://action/new-session?${pairs.join('&')}`;
}
