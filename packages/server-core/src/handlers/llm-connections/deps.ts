import type { PlatformServices } from '../../platform/types.ts';

/** What the connection handlers use of the server's dependencies. */
export interface LlmConnectionsDeps {
  sessionManager: {
    /** Sets the process's model credentials from a connection, or from the default one. */
    reinitializeAuth(connectionSlug?: string): Promise<void>;
    /** Hands a changed connection to the live sessions that use it. */
    refreshConnectionRuntime(connectionSlug: string): Promise<void>;
    broadcastLlmConnectionsChanged(): void;
  };
  platform: PlatformServices;
}
