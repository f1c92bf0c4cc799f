/**
 * Holds the wire strings for one workspace, for the list of them, for the server, and for remote
 * connections and resources. `workspace` and `workspaces` are separate groups with separate
 * pushes: 'workspace:settingsChanged' names its workspace, 'workspaces:changed' carries nothing.
 * 'server:homeDir' is likewise another channel than 'system:homeDir'.
 */
export const WORKSPACE_CHANNELS = {
  workspace: {
    SETTINGS_GET: 'workspace:settingsGet',
    SETTINGS_UPDATE: 'workspace:settingsUpdate',
    GET_PERMISSIONS: 'workspace:getPermissions',
    IS_AWAY: 'workspace:isAway',
    READ_IMAGE: 'workspace:readImage',
    WRITE_IMAGE: 'workspace:writeImage',
    // pushed
    SETTINGS_CHANGED: 'workspace:settingsChanged',
  },
  workspaces: {
    GET: 'workspaces:get',
    CREATE: 'workspaces:create',
    CHECK_SLUG: 'workspaces:checkSlug',
    FIND_ACTING_PARTS: 'workspaces:findActingParts',
    UPDATE_REMOTE: 'workspaces:updateRemote',
    // pushed
    CHANGED: 'workspaces:changed',
  },
  server: {
    GET_WORKSPACES: 'server:getWorkspaces',
    CREATE_WORKSPACE: 'server:createWorkspace',
    GET_HEALTH: 'server:getHealth',
    GET_STATUS: 'server:getStatus',
    GET_ACTIVE_SESSIONS: 'server:getActiveSessions',
    HOME_DIR: 'server:homeDir',
  },
  remote: {
    TEST_CONNECTION: 'remote:testConnection',
  },
  resources: {
    EXPORT: 'resources:export',
    IMPORT: 'resources:import',
  },
} as const;
