import type { z } from 'zod';
import type {
  ApiOAuthConfigSchema,
  ApiSourceConfigSchema,
  BrowserOperationSchema,
  BrowserSourceConfigSchema,
  FolderSourceConfigSchema,
  LocalSourceConfigSchema,
  McpSourceConfigSchema,
  SourceTypeSchema,
} from '../config/schemas/source.ts';

export type SourceType = z.infer<typeof SourceTypeSchema>;
export type McpSourceConfig = z.infer<typeof McpSourceConfigSchema>;
export type ApiSourceConfig = z.infer<typeof ApiSourceConfigSchema>;
export type ApiOAuthConfig = z.infer<typeof ApiOAuthConfigSchema>;
export type LocalSourceConfig = z.infer<typeof LocalSourceConfigSchema>;
export type BrowserSourceConfig = z.infer<typeof BrowserSourceConfigSchema>;
export type BrowserOperation = z.infer<typeof BrowserOperationSchema>;

/** `config.json` of a source's folder; the folder's name is the slug. */
export type FolderSourceConfig = z.infer<typeof FolderSourceConfigSchema>;
export type SourceConnectionStatus = NonNullable<FolderSourceConfig['connectionStatus']>;

/** `guide.md`, with the sections that the application knows. */
export interface SourceGuide {
  raw: string;
  scope?: string;
  guidelines?: string;
  context?: string;
  apiNotes?: string;
  cache?: unknown;
}

export interface LoadedSource {
  config: FolderSourceConfig;
  guide: SourceGuide | null;
  /** Empty for a built-in source. */
  folderPath: string;
  workspaceRootPath: string;
  /** The name of the workspace's folder, under which the secrets of sources are kept. */
  workspaceId: string;
  iconPath?: string;
  isBuiltin?: boolean;
}
