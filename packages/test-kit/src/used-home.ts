import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sampleMessages, sampleTitle } from './sample-chat.ts';
import type { TestHome } from './test-home.ts';

const HOUR_MS = 3_600_000;
const STATUSES = ['todo', 'done', 'done', 'needs-review', 'backlog'];

interface UsedHomeOptions {
  /** Short chats, one for every hour of the past. */
  chats?: number;
  /** One further chat for each of these numbers of messages. They are older than the rest, so no start opens them. */
  longChats?: number[];
}

export interface UsedHome {
  workspaceId: string;
  workspaceRoot: string;
  /** The newest first. */
  chatIds: string[];
  /** In the order in which they were asked for; each is named like "Long chat of 400". */
  longChatIds: string[];
}

/** Fills the first workspace as months of work would. Call it after `seedConnection` and before anything runs there. */
export function seedUsedHome(
  home: TestHome,
  { chats = 1000, longChats = [400, 10_000] }: UsedHomeOptions = {},
): UsedHome {
  const { workspaces } = JSON.parse(readFileSync(join(home.configDir, 'config.json'), 'utf8')) as {
    workspaces: { id: string; rootPath: string }[];
  };
  const { id: workspaceId, rootPath } = workspaces[0]!;
  const workspaceRoot = rootPath.replace(/^~/, home.path);
  const chatIds = Array.from({ length: chats }, (_, age) =>
    writeChat(workspaceRoot, age, sampleTitle(age), 4 + (age % 4) * 4),
  );
  const longChatIds = longChats.map((length, index) =>
    writeChat(workspaceRoot, chats + index, `Long chat of ${length}`, length),
  );
  return { workspaceId, workspaceRoot, chatIds, longChatIds };
}

/** Written directly: the store flushes every file to the disk, which takes minutes for ten thousand. */
function writeChat(root: string, age: number, name: string, length: number): string {
  const id = `260101-used-${age}`;
  const end = Date.now() - (age + 1) * HOUR_MS;
  const messages = sampleMessages(length, end);
  const lastFinalMessageId = messages.findLast(({ type }) => type === 'assistant')?.id;
  const header = {
    id,
    workspaceRootPath: root,
    name,
    createdAt: messages[0]?.timestamp ?? end,
    lastUsedAt: end,
    lastMessageAt: end,
    sessionStatus: STATUSES[age % STATUSES.length],
    permissionMode: age % 3 ? 'ask' : 'allow-all',
    isFlagged: age % 25 === 7,
    messageCount: length,
    preview: messages[0]?.content,
    lastMessageRole: messages.at(-1)?.type,
    lastFinalMessageId,
    lastReadMessageId: lastFinalMessageId,
  };
  const folder = join(root, 'sessions', id);
  mkdirSync(folder, { recursive: true });
  const lines = [header, ...messages].map((record) => `${JSON.stringify(record)}\n`);
  writeFileSync(join(folder, 'session.jsonl'), lines.join(''));
  return id;
}
