import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';

/** The connection that a chat uses: its own, or the one for new chats. */
export const effectiveConnection = (
  connections: LlmConnectionWithStatus[],
  slug?: string,
): LlmConnectionWithStatus | undefined =>
  connections.find((known) => known.slug === slug) ?? connections.find(({ isDefault }) => isDefault) ?? connections[0];
