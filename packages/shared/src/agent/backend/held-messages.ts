import { createReadStream } from 'node:fs';
import { createInterface } from 'node:readline';
import { parseJsonLine } from '../../utils/disk/json-lines.ts';
import { isRecord } from '../../utils/is-record.ts';

/** What a user wrote, and when. */
export interface WrittenMessage {
  text: string;
  writtenAt: number;
}

const textsOf = (content: unknown): string[] => {
  if (typeof content === 'string') return [content];
  return Array.isArray(content) ? content.map((block) => (isRecord(block) ? String(block.text ?? '') : '')) : [];
};

/** A message stands at the end of its text, or within a later one that quotes it. */
const standsIn = (text: string, words: string) => `\n${text}\n`.includes(`\n${words}\n`);

/**
 * Which of the messages the model still has before it, by the conversation that a backend keeps on the disk. Earlier
 * ones with the same words don't count, and what was summed up may have lost them.
 */
export async function findHeldMessages(file: string, messages: WrittenMessage[]): Promise<Set<WrittenMessage>> {
  const held = new Set<WrittenMessage>();
  const earliest = Math.min(...messages.map(({ writtenAt }) => writtenAt));
  for await (const line of createInterface({ input: createReadStream(file) })) {
    if (!/"role":"user"|"compact/.test(line)) continue;
    const { type, subtype, message, timestamp } = parseJsonLine(line) ?? {};
    if (type === 'compaction' || subtype === 'compact_boundary') held.clear();
    const at = Date.parse(String(timestamp));
    if (!isRecord(message) || message.role !== 'user' || !(at >= earliest)) continue;
    const texts = textsOf(message.content);
    for (const written of messages) {
      if (at >= written.writtenAt && texts.some((text) => standsIn(text, written.text))) held.add(written);
    }
  }
  return held;
}
