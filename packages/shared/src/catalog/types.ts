import type { SkillMetadata } from '../skills/types.ts';

export type CatalogDomain = 'skills' | 'tools' | 'automations' | 'flows';

export const MCP_TRANSPORTS = ['http', 'sse', 'stdio'] as const;
export const MCP_AUTH_TYPES = ['oauth', 'bearer', 'none'] as const;
export type McpTransport = (typeof MCP_TRANSPORTS)[number];
export type McpAuthType = (typeof MCP_AUTH_TYPES)[number];

/** Something ready-made that a user can add to a workspace. */
export interface CatalogEntry {
  id: string;
  name: string;
  tagline: string;
  category: string;
  icon?: string;
  docsUrl?: string;
}

export interface SkillCatalogEntry extends CatalogEntry {
  slug: string;
  skill: SkillMetadata;
  content: string;
}

interface RemoteMcpConnection {
  transport: 'http' | 'sse';
  url: string;
  authType: McpAuthType;
  clientId?: string;
}

export interface StdioMcpConnection {
  transport: 'stdio';
  command: string;
  args?: string[];
  /** An empty value is one that the user supplies when adding the tool. */
  env?: Record<string, string>;
}

export type CatalogMcpConnection = RemoteMcpConnection | StdioMcpConnection;

export interface BrowserOperation {
  name: string;
  description: string;
  expect?: string;
}

/** A web site used through the browser session that the user is signed into. */
export interface BrowserConnection {
  startUrl: string;
  signedInMarker?: string;
  operations?: BrowserOperation[];
}

interface ToolEntryFields extends CatalogEntry {
  slug: string;
  /** The service the tool reaches; a workspace source with the same provider counts as this tool in use. */
  provider?: string;
  /** Name of the token that a bearer connection asks for. */
  tokenHint?: string;
}

export type ToolCatalogEntry =
  | (ToolEntryFields & { mcp: CatalogMcpConnection; oauthScopes?: string[]; browser?: undefined })
  | (ToolEntryFields & { browser: BrowserConnection; oauthScopes?: undefined; mcp?: undefined });

interface CatalogPromptAction {
  type: 'prompt';
  prompt: string;
  llmConnection?: string;
  model?: string;
  thinkingLevel?: unknown;
}

interface CatalogWebhookAction {
  type: 'webhook';
  url: string;
  [field: string]: unknown;
}

interface CatalogDenyAction {
  type: 'deny';
  reason?: string;
}

export type CatalogAction = CatalogPromptAction | CatalogWebhookAction | CatalogDenyAction;

export interface AutomationCatalogEntry extends CatalogEntry {
  /** The event name under which the automation is added. */
  event?: string;
  /** In the form that `automations.json` keeps under an event name. */
  matcher: Record<string, unknown>;
  actions: CatalogAction[];
}

export interface FlowCatalogEntry extends CatalogEntry {
  slug: string;
  /** What a `flow.yaml` holds. */
  flow: Record<string, unknown> & { id: string; title: string; steps: unknown[] };
}

export interface Catalog {
  /** Higher is newer. */
  version: number;
  updatedAt: string;
  skills: SkillCatalogEntry[];
  tools: ToolCatalogEntry[];
  automations: AutomationCatalogEntry[];
  /** Absent in catalogs published before flows existed. */
  flows?: FlowCatalogEntry[];
}
