import type { AgentProvider } from '../capabilities.ts';

/** Providers without an agent so far: their connections can be set up and tested, but serve no chats. */
export const PENDING_BACKENDS: ReadonlySet<AgentProvider> = new Set<AgentProvider>(['pi', 'cursor']);

export function refusePendingBackend(provider: AgentProvider): void {
  if (!PENDING_BACKENDS.has(provider)) return;
  throw new Error('Chats cannot use this connection yet. Choose a connection to Anthropic for this session.');
}
