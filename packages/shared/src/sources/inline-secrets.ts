import { SECRET_ENV_NAME, type FolderSourceConfig, type LoadedSource } from './types.ts';

/** Of a variable, a header or a parameter in an address. */
export const isSecretName = (name: string): boolean => SECRET_ENV_NAME.test(name) || /^cookie$/i.test(name);

const blanked = (values: Record<string, string>) =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, isSecretName(name) ? '' : value]));

/** People and agents write keys straight into `config.json`. Windows get their names only. */
export function withoutInlineSecrets(config: FolderSourceConfig): FolderSourceConfig {
  const shown = structuredClone(config);
  const { mcp, api } = shown;
  if (mcp?.env) mcp.env = blanked(mcp.env);
  if (mcp?.headers) mcp.headers = blanked(mcp.headers);
  if (api?.defaultHeaders) api.defaultHeaders = blanked(api.defaultHeaders);
  return shown;
}

export const sourcesForWindows = (sources: readonly LoadedSource[]): LoadedSource[] =>
  sources.map((source) => ({ ...source, config: withoutInlineSecrets(source.config) }));
