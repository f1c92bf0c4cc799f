import { loadWorkspaceConfig, saveWorkspaceConfig } from './config.ts';
import { configForChange } from './create.ts';

const THEME_ID_PATTERN = /^[\w-]{1,64}$/;

export function getWorkspaceColorTheme(rootPath: string): string | undefined {
  return loadWorkspaceConfig(rootPath)?.defaults?.colorTheme ?? undefined;
}

/** Without an id, the workspace follows the application's theme again. The name is for one without settings. */
export function setWorkspaceColorTheme(rootPath: string, themeId?: string | null, name?: string): void {
  const config = configForChange(rootPath, name);
  if (!config) return;
  if (themeId && !THEME_ID_PATTERN.test(themeId)) {
    console.warn(`[workspace-storage] Invalid theme ID rejected: ${themeId}`);
    return;
  }
  const { colorTheme: _previous, ...defaults } = config.defaults ?? {};
  saveWorkspaceConfig(rootPath, { ...config, defaults: themeId ? { ...defaults, colorTheme: themeId } : defaults });
}

/** Whether MCP servers may run as programs on this machine. */
export function isLocalMcpEnabled(rootPath: string): boolean {
  const variable = process.env.VELTO_LOCAL_MCP_ENABLED;
  if (variable !== undefined) return variable.toLowerCase() === 'true';
  return loadWorkspaceConfig(rootPath)?.localMcpServers?.enabled ?? true;
}
