/*
 * Answers the theme requests of windows. The app's theme and the presets come from theme files,
 * the chosen theme from the settings, and a workspace's own choice from its root folder. Saving
 * and announcing are separate requests: a setter here pushes nothing to the windows, and a
 * broadcast request stores nothing. A change that other windows should show at once therefore
 * needs both.
 */
import { getColorTheme, setColorTheme } from '@velto/shared/config/settings';
import { loadAppTheme, loadPresetTheme, loadPresetThemes } from '@velto/shared/config/themes/theme-files';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { getWorkspaceColorTheme, setWorkspaceColorTheme } from '@velto/shared/workspaces/settings';
import type { RpcServer } from '../../transport/types.ts';

const C = RPC_CHANNELS.theme;

export const THEME_CHANNELS = [
  C.GET_APP,
  C.GET_PRESETS,
  C.LOAD_PRESET,
  C.GET_COLOR_THEME,
  C.SET_COLOR_THEME,
  C.BROADCAST_PREFERENCES,
  C.GET_WORKSPACE_COLOR_THEME,
  C.SET_WORKSPACE_COLOR_THEME,
  C.GET_ALL_WORKSPACE_THEMES,
  C.BROADCAST_WORKSPACE_THEME,
] as const;

const find = (workspaceId: string) => getWorkspaces().find(({ id }) => id === workspaceId);

export function registerThemeHandlers(server: RpcServer): void {
  server.handle(C.GET_APP, () => loadAppTheme());
  server.handle(C.GET_PRESETS, () => loadPresetThemes());
  server.handle(C.LOAD_PRESET, (_context, themeId) => loadPresetTheme(themeId));
  server.handle(C.GET_COLOR_THEME, () => getColorTheme());
  server.handle(C.SET_COLOR_THEME, (_context, themeId) => setColorTheme(themeId));
  server.handle(C.GET_WORKSPACE_COLOR_THEME, (_context, workspaceId) => {
    const workspace = find(workspaceId);
    // Null covers two cases: no workspace has this id, or the workspace lookup gives undefined.
    return (workspace && getWorkspaceColorTheme(workspace.rootPath)) ?? null;
  });
  server.handle(C.SET_WORKSPACE_COLOR_THEME, (_context, workspaceId, themeId) => {
    // The list is searched anew for each request, so a changed list counts at once. An unknown id
    // ends without a write and without an error.
    const workspace = find(workspaceId);
    if (workspace) setWorkspaceColorTheme(workspace.rootPath, themeId, workspace.name);
  });
  server.handle(C.GET_ALL_WORKSPACE_THEMES, () =>
    Object.fromEntries(getWorkspaces().map(({ id, rootPath }) => [id, getWorkspaceColorTheme(rootPath)])),
  );

  // Every window hears of a change, also the one that made it.
  server.handle(C.BROADCAST_PREFERENCES, (_context, preferences) =>
    server.push(C.PREFERENCES_CHANGED, { to: 'all' }, preferences),
  );
  // Passes the pair on as it came, without looking up the id.
  server.handle(C.BROADCAST_WORKSPACE_THEME, (_context, workspaceId, themeId) =>
    server.push(C.WORKSPACE_THEME_CHANGED, { to: 'all' }, { workspaceId, themeId }),
  );
}
