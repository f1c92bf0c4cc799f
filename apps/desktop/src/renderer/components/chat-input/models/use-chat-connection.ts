import { resolveEffectiveConnectionSlug, type LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';

/** The connection that serves a chat which notes this one, or none. */
export function useChatConnection(noted: string | undefined): LlmConnectionWithStatus | undefined {
  const { llmConnections = [], workspaceDefaultLlmConnection } = useOptionalAppShellContext() ?? {};
  const slug = resolveEffectiveConnectionSlug(noted, workspaceDefaultLlmConnection, llmConnections);
  return llmConnections.find((known) => known.slug === slug);
}
