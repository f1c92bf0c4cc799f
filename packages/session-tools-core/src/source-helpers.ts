import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { pathStartsWith } from '@velto/core/paths';
import type { ToolApiConfig } from './source-config.ts';
import type { CredentialInputMode, ToolSourceConfig } from './types.ts';
import { folderOf } from './workspace-folders.ts';

export const getSourcePath = (workspaceRootPath: string, sourceSlug: string): string =>
  join(folderOf(workspaceRootPath, 'sources'), sourceSlug);
export const getSourceConfigPath = (workspaceRootPath: string, sourceSlug: string): string =>
  join(getSourcePath(workspaceRootPath, sourceSlug), 'config.json');
export const getSourceGuidePath = (workspaceRootPath: string, sourceSlug: string): string =>
  join(getSourcePath(workspaceRootPath, sourceSlug), 'guide.md');
export const sourceExists = (workspaceRootPath: string, sourceSlug: string): boolean =>
  existsSync(getSourcePath(workspaceRootPath, sourceSlug));

const MAX_HEADER_BYTES = 8192;

function readHeaderLine(file: string): string {
  const descriptor = openSync(file, 'r');
  try {
    const buffer = Buffer.alloc(MAX_HEADER_BYTES);
    const length = readSync(descriptor, buffer, 0, buffer.length, 0);
    return buffer.toString('utf8', 0, length).split('\n')[0]!;
  } finally {
    closeSync(descriptor);
  }
}

/** From the session's header, where it is stored as a portable path. */
export function resolveSessionWorkingDirectory(
  workspacePath: string,
  sessionId: string,
  expandPath: (portablePath: string) => string,
): string | undefined {
  try {
    const header = JSON.parse(readHeaderLine(join(folderOf(workspacePath, 'sessions'), sessionId, 'session.jsonl')));
    const [folder, root] = [header.workingDirectory, header.workspaceRootPath].map((path) => path && expandPath(path));
    // The workspace may have been moved since, or copied.
    return folder && root && !pathStartsWith(folder, workspacePath) && pathStartsWith(`${folder}/`, root)
      ? workspacePath + folder.slice(root.length)
      : folder;
  } catch {
    return undefined;
  }
}

export const generateRequestId = (prefix = 'req'): string =>
  `${prefix}-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;

type Connections = Pick<ToolSourceConfig, 'api' | 'mcp'>;

/** Where an API trades the current token for a new one. A path can lead to another server, too, as "//host/…" does. */
export function renewalAddressOf({ baseUrl, renewEndpoint }: Pick<ToolApiConfig, 'baseUrl' | 'renewEndpoint'>) {
  const path = renewEndpoint?.path;
  return path && (URL.parse(path, baseUrl.replace(/\/?$/, '/'))?.href ?? path);
}

/**
 * All that a source's secrets are sent to, its own address first; none for a local server, which we start with them.
 * A source may carry the settings of another type too, which nothing uses.
 */
export function receiversOf({ type, mcp, api }: Pick<ToolSourceConfig, 'type' | 'api' | 'mcp'>): string[] {
  const ofApi = () => api && [api.baseUrl, api.authType === 'oauth' && api.oauth?.tokenUrl, renewalAddressOf(api)];
  return ((type === 'mcp' ? [mcp?.url] : ofApi()) ?? []).filter((address) => typeof address === 'string');
}

/** Of a local server, those that have no value in its file. */
const variablesOf = ({ transport, env = {} }: NonNullable<Connections['mcp']>) =>
  transport === 'stdio' ? Object.keys(env).filter((name) => !env[name]) : undefined;

export const getEffectiveHeaderNames = (source: Connections, requestedHeaderNames?: string[]): string[] | undefined =>
  requestedHeaderNames ?? source.api?.headerNames ?? (source.mcp && variablesOf(source.mcp)) ?? source.mcp?.headerNames;

export const detectCredentialMode = (
  source: Connections,
  requestedMode: CredentialInputMode,
  requestedHeaderNames?: string[],
): CredentialInputMode =>
  getEffectiveHeaderNames(source, requestedHeaderNames)?.length ? 'multi-header' : requestedMode;
