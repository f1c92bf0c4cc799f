import type { z } from 'zod';
import { say, type EngineText } from '../i18n/say.ts';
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
  /** Under which its secrets are kept: the name of the workspace's folder, as a rule. */
  workspaceId: string;
  iconPath?: string;
  isBuiltin?: boolean;
}

export type CreateSourceInput = Pick<
  FolderSourceConfig,
  'name' | 'provider' | 'type' | 'enabled' | 'mcp' | 'api' | 'local' | 'browser' | 'tagline' | 'icon'
>;

/** A tool of a live MCP source, and whether it runs without asking in Explore mode. */
export interface McpToolWithPermission {
  name: string;
  description?: string;
  allowed: boolean;
}

/** The providers whose API sources have a sign-in built in. */
export const API_OAUTH_PROVIDERS = ['google', 'microsoft', 'slack'] as const;
type ApiOAuthProvider = (typeof API_OAUTH_PROVIDERS)[number];

/** The variables of a local server whose values are kept in the credential store. */
export const SECRET_ENV_NAME = /TOKEN|KEY|SECRET|PASSWORD|PASSWD|CREDENTIAL|CONNECTION_STRING|DSN|AUTH/i;

type Source = Pick<LoadedSource, 'config'>;

export function isApiOAuthProvider(provider: string | undefined): provider is ApiOAuthProvider {
  return API_OAUTH_PROVIDERS.some((known) => known === provider);
}

export function isGenericOAuthSource({ config }: Source): boolean {
  return config.type === 'api' && config.api?.authType === 'oauth' && !isApiOAuthProvider(config.provider);
}

export function isOAuthSource(source: Source): boolean {
  const { type, mcp, provider } = source.config;
  if (type === 'mcp') return mcp?.authType === 'oauth';
  return type === 'api' && (isApiOAuthProvider(provider) || isGenericOAuthSource(source));
}

export function hasRenewEndpoint({ config }: Source): boolean {
  return config.type === 'api' && Boolean(config.api?.renewEndpoint?.path);
}

export function isRefreshableSource(source: Source): boolean {
  return isOAuthSource(source) || hasRenewEndpoint(source);
}

/** Switched on, and signed in where it has a sign-in. */
export function isSourceUsable({ config }: Source): boolean {
  if (config.enabled === false) return false;
  const authType = config.mcp?.authType || config.api?.authType;
  return !authType || authType === 'none' || config.isAuthenticated === true;
}

interface SourceAuthState {
  type: string;
  isAuthenticated?: boolean;
  connectionStatus?: string;
  mcp?: { transport?: string; authType?: string };
  api?: { authType?: string };
}

/** Whether it has a key, a password or an account of its user. */
export function sourceHasSignIn({ config }: { config: SourceAuthState }): boolean {
  if (config.type === 'mcp' && config.mcp?.transport === 'stdio') return false;
  const authType =
    config.type === 'mcp' ? config.mcp?.authType : config.type === 'api' ? config.api?.authType : undefined;
  return Boolean(authType && authType !== 'none');
}

/** Tells a source that waits for a sign-in from one that is merely switched off. */
export function sourceNeedsAuthentication({ config }: { config: SourceAuthState }): boolean {
  if (config.type === 'browser') return config.connectionStatus === 'needs_auth';
  return sourceHasSignIn({ config }) && !config.isAuthenticated;
}

export const SIGN_IN_REFUSED = say('engine.source.signInRefused');
const KEY_REFUSED = say('engine.source.keyRefused');

/** Why a source needs a new sign-in, when its server refuses the one it has. A key that was typed may be a wrong one. */
export const whyRefused = (source: Source): EngineText => (isOAuthSource(source) ? SIGN_IN_REFUSED : KEY_REFUSED);

/** Why a source needs a new sign-in that had a good one. */
export const ADDRESS_CHANGED = say('engine.source.addressChanged');
