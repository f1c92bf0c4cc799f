import type { PermissionRequest } from '@velto/shared/protocol/sessions';

/** Control and format characters, by which a command could look like another. */
const INVISIBLE = /[^\P{C}\n\t]/gu;

/** Inside a fence nothing becomes a link or a spoiler, so the text must not be able to end the fence. */
function verbatim(text: string): string {
  const visible = text
    .replace(INVISIBLE, (character) => `\\u{${character.codePointAt(0)!.toString(16)}}`)
    .replace(/`(?=``)/g, '` ');
  return `\`\`\`\n${visible}\n\`\`\``;
}

/** All that is asked for, uncut: whoever allows it has to see it. */
export function formatPermissionText({ toolName, description, command, payload }: PermissionRequest): string {
  const details = [description, description.includes(command) ? '' : command, payload].filter(Boolean);
  return `⏸ Permission required: ${toolName}\n\n${verbatim(details.join('\n\n'))}`;
}
