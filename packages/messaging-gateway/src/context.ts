import type { MessagingLogger } from './logger.ts';
import type { MessagingSessions, SessionSummary, StoreAttachment } from './sessions.ts';
import type { BindingStore } from './stores/binding-store.ts';
import type { ConfigStore } from './stores/config-store.ts';
import type { LastHeard } from './stores/last-heard.ts';
import type { NotedIds } from './stores/noted-ids.ts';
import type { PendingSendersStore } from './stores/pending-senders-store.ts';
import type { TopicRegistry } from './stores/topic-registry.ts';

/** What the parts of one workspace's gateway share. */
export interface GatewayContext {
  workspaceId: string;
  sessions: MessagingSessions;
  storeAttachment: StoreAttachment;
  config: ConfigStore;
  bindings: BindingStore;
  pending: PendingSendersStore;
  topics: TopicRegistry;
  lastHeard: LastHeard;
  /**
   * Bindings whose chats wait until the whole answer has been sent. A quit tells them that it won't come; of a crash
   * they would never hear, unless the next start knew them.
   */
  awaitingAnswer: NotedIds;
  /** Bindings whose chats wait until a message with files is with its session. */
  awaitingFiles: NotedIds;
  log: MessagingLogger;
}

/** Among the sessions of this workspace only: the id comes from a chat. */
export const findSession = ({ sessions, workspaceId }: GatewayContext, sessionId: string): SessionSummary | undefined =>
  sessions.getSessions(workspaceId).find(({ id }) => id === sessionId);

export const displayName = ({ name, id }: SessionSummary): string => name || id;
