import { sourceToolName } from '@velto/core/tool-names';
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { escapeHidden, escapeToLine } from '@velto/shared/utils/escape-hidden';
import { foldBlankLines } from './full-view.ts';

/** For the fence around a file's changes, and the line that tells what was left out. */
const ROOM_AROUND_CHANGES = 120;
/** Some platforms fold a longer message, and with it the line that tells what was left out. */
const LONGEST_CHANGES = 2000;

const foldEmptiness = (text: string) =>
  foldBlankLines(text.replaceAll(/[ \t\u3000]{24,}/g, (run) => ` [${run.length} blanks] `));

/** Inside a fence nothing becomes a link or a spoiler, so the text must not be able to end the fence. */
const reveal = (text: string) => foldEmptiness(escapeHidden(text)).replace(/`(?=``)/g, '` ');
const fenced = (text: string) => `\`\`\`\n${text}\n\`\`\``;

const marked = (mark: string, text = '') =>
  text
    ? text
        .replace(/\r?\n$/, '')
        .split(/\r?\n/)
        .map((line) => `${mark} ${line}`)
    : [];

/** As many whole lines as there is room for, and the number of the others. */
function formatChanges({ changes = [] }: PermissionRequest, room: number): string[] {
  const lines = changes.flatMap(({ original, modified }) => [
    ...(original === undefined ? ['The whole file becomes:'] : marked('-', original)),
    ...marked('+', modified),
  ]);
  const shown: string[] = [];
  let left = Math.min(room - ROOM_AROUND_CHANGES, LONGEST_CHANGES);
  for (const line of lines) {
    const visible = reveal(line);
    left -= visible.length + 1;
    if (left < 0) break;
    shown.push(visible);
  }
  const unseen = lines.length - shown.length;
  const note = `⚠️ ${unseen} more ${unseen === 1 ? 'line is' : 'lines are'} not shown. Open the desktop app to see all.`;
  return [shown.length > 0 ? fenced(shown.join('\n')) : '', unseen > 0 ? note : ''].filter(Boolean);
}

/** Whoever allows a call has to see all of it: nothing is cut but a file's changes, and that is said. */
export function formatPermissionText(request: PermissionRequest, maxLength: number): string {
  const { toolName, source, description, saysCommand, command, payload, folder } = request;
  const isSaid = saysCommand || command === toolName;
  const name = source ? sourceToolName(toolName, source) : toolName;
  const said = description === name ? '' : description;
  const details = [folder && `In ${folder}`, said, isSaid ? '' : command, payload].filter(Boolean).join('\n\n');
  const asked = [`⏸ Permission required: ${escapeToLine(name)}`, details && fenced(reveal(details))]
    .filter(Boolean)
    .join('\n\n');
  return [asked, ...formatChanges(request, maxLength - asked.length)].join('\n');
}

const LONGEST_ANSWERED = 200;

/** Names the call: in a chat with several requests a press can hit another one than was meant. */
export function formatAnswer({ description }: PermissionRequest, allowed: boolean): string {
  const shown = description.length > LONGEST_ANSWERED ? `${description.slice(0, LONGEST_ANSWERED)}…` : description;
  return `${allowed ? '✅ Allowed' : '❌ Denied'}\n${fenced(reveal(shown.toWellFormed()))}`;
}
