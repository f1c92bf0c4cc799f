/** What agents read of a source of the workspace; the loaded source record fits. */
export interface AgentSource {
  folderPath: string;
  guide?: { raw?: string } | null;
  config: {
    slug: string;
    name: string;
    type: string;
    enabled?: boolean;
    provider?: string;
    tagline?: string;
    isAuthenticated?: boolean;
    connectionStatus?: string;
    connectionError?: string;
    mcp?: { transport?: string; authType?: string };
    api?: { authType?: string };
    local?: { path: string };
    browser?: {
      startUrl: string;
      signedInMarker?: string;
      operations?: { name: string; description: string; expect?: string }[];
    };
  };
}
