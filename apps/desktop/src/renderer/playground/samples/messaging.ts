/*
 * Supplies sample owners, pending senders and chat bindings for a messaging screen. Bindings take
 * their session id from the sample session at the same index, so the two lists belong together.
 * Topics are bindings too, made by the same function with a channel name and thread of their own.
 */
import type {
  MessagingBinding,
  MessagingPendingSenderInfo,
  MessagingPlatformOwnerInfo,
  WorkspaceSupergroup,
} from '@velto/shared/protocol/messaging';
import { sampleSessions } from './sessions.ts';
import { PLAYGROUND_WORKSPACE } from './workspace.ts';

/**
 * Takes minutes and returns epoch milliseconds. The constants below call it once at module load,
 * bindings at each call.
 */
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;

export const PRIMARY_OWNER: MessagingPlatformOwnerInfo = {
  userId: '4815162',
  displayName: 'Ada',
  username: 'ada',
  addedAt: minutesAgo(720),
};

/**
 * The platform is the same for all senders, so it is added in one step at the end.
 */
export const SAMPLE_PENDING: MessagingPendingSenderInfo[] = [
  { userId: '271828182', displayName: 'Mara Lind', username: 'mara', lastAttemptAt: minutesAgo(2), attemptCount: 3 },
  { userId: '314159265', displayName: 'Tom Berg', username: 'tberg', lastAttemptAt: minutesAgo(30), attemptCount: 1 },
  { userId: '161803398', displayName: 'Free crypto', lastAttemptAt: minutesAgo(240), attemptCount: 14 },
].map((sender) => ({ ...sender, platform: 'telegram' }));

export const SAMPLE_SUPERGROUP: WorkspaceSupergroup = { chatId: '-1002718281828', title: 'Team HQ', capturedAt: 0 };

export const SAMPLE_QR =
  '2@cGxheWdyb3VuZA,c2FtcGxlLXBhaXJpbmctcGF5bG9hZA==,d2l0aG91dC1hbnktbWVhbmluZw==,MDEyMzQ1Njc4OQ==';

/** A direct Telegram chat that is bound to the sample session at this place in the list. */
export const sampleBinding = (index: number, change?: Partial<MessagingBinding>): MessagingBinding => ({
  id: `binding-${index + 1}`,
  workspaceId: PLAYGROUND_WORKSPACE.id,
  sessionId: sampleSessions()[index]?.id ?? `session-${index}`,
  platform: 'telegram',
  channelId: String(481_516 + index),
  channelName: 'Ada (DM)',
  enabled: true,
  createdAt: minutesAgo(index * 1440),
  accessMode: 'inherit',
  allowedSenderIds: [],
  ...change,
});

/**
 * Topics start at index 3 to keep clear of direct chats at 0 to 2. A count of 2 gives Reports and
 * Alerts as binding-4 and binding-5, on threads 16 and 17. A negative count is raised to 0, since
 * slice would otherwise count from the end.
 */
export const sampleTopics = (count: number): MessagingBinding[] =>
  ['Reports', 'Alerts', 'Releases']
    .slice(0, Math.max(0, count))
    .map((channelName, index) => sampleBinding(index + 3, { channelName, threadId: 16 + index }));
