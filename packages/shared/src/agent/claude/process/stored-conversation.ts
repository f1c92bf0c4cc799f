import { createReadStream, existsSync, renameSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { debug } from '../../../utils/debug.ts';
import { parseJsonLine } from '../../../utils/disk/json-lines.ts';
import { namesIn } from '../../../utils/disk/names-in.ts';

/** By the id of each entry, the one before it. */
async function readChain(file: string) {
  const before = new Map<string, unknown>();
  let last: unknown;
  for await (const line of createInterface({ input: createReadStream(file) })) {
    const { uuid, parentUuid, isSidechain } = parseJsonLine(line) ?? {};
    if (typeof uuid !== 'string') continue;
    before.set(uuid, parentUuid);
    if (!isSidechain) last = uuid;
  }
  return { before, last };
}

/** Whether the way back from the last entry ends at one that was never written. */
async function hasGap(file: string): Promise<boolean> {
  const { before, last } = await readChain(file);
  let entry = last;
  while (typeof entry === 'string' && before.has(entry)) {
    const previous = before.get(entry);
    before.delete(entry);
    entry = previous;
  }
  return typeof entry === 'string';
}

export function findConversationFile(conversationId: string): string | undefined {
  const projects = join(process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), 'projects');
  const files = namesIn(projects).map((project) => join(projects, project, `${conversationId}.jsonl`));
  return files.find((path) => existsSync(path));
}

/**
 * While a drive is full, the executable goes on without writing the conversation down. The next process would resume
 * what came after that as if it were the whole; without the file it says that there is nothing to resume, and the model
 * is told what was said.
 */
export async function setAsideWithGap(conversationId: string): Promise<void> {
  try {
    const file = findConversationFile(conversationId);
    if (!file || !(await hasGap(file))) return;
    debug('[ClaudeAgent] The stored conversation has a gap:', file);
    // By its ending the executable knows what to delete after a long rest.
    renameSync(file, file.replace(/jsonl$/, 'incomplete.jsonl'));
  } catch (error) {
    debug('[ClaudeAgent] The stored conversation could not be looked at:', error);
  }
}
