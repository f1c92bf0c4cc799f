import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { escapeHidden, escapeToLine } from '@velto/shared/utils/escape-hidden';

/** Inside a fence nothing becomes a link or a spoiler, so the text must not be able to end the fence. */
function verbatim(text: string): string {
  const visible = escapeHidden(text).replace(/`(?=``)/g, '` ');
  return `\`\`\`\n${visible}\n\`\`\``;
}

/** All that is asked for, uncut: whoever allows it has to see it. */
export function formatPermissionText({ toolName, description, command, payload }: PermissionRequest): string {
  const details = [description, description.includes(command) ? '' : command, payload].filter(Boolean);
  return `⏸ Permission required: ${escapeToLine(toolName)}\n\n${verbatim(details.join('\n\n'))}`;
}
