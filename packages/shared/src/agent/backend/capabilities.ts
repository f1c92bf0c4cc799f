import type { BackendProvider } from './types.ts';

export type AgentProvider = BackendProvider;

export interface BackendCapabilities {
  /** Whether the backend must be offered the workspace's sources as an HTTP server. */
  needsHttpPoolServer: boolean;
}

export const BACKEND_CAPABILITIES: Readonly<Record<AgentProvider, BackendCapabilities>> = {
  anthropic: { needsHttpPoolServer: false },
  pi: { needsHttpPoolServer: false },
  // The command-line agent brings its own tools and is not offered the sources.
  cursor: { needsHttpPoolServer: false },
};

export function providerTypeToAgentProvider(providerType: string | undefined): AgentProvider {
  if (providerType === 'pi' || providerType === 'pi_compat') return 'pi';
  return providerType === 'cursor' ? 'cursor' : 'anthropic';
}
