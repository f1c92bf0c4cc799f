/**
 * Holds the wire strings for labels, statuses, views, projects and three sorts of folders. Apart
 * from `views`, each group has a `CHANGED` push, but what it brings differs: for labels and
 * statuses it is the workspace id alone, while projects and folders come with their new list. The
 * push of `entityFolders` also names the kind, since that one group serves several kinds.
 */
export const ORGANISING_CHANNELS = {
  labels: {
    LIST: 'labels:list',
    CREATE: 'labels:create',
    DELETE: 'labels:delete',
    // pushed
    CHANGED: 'labels:changed',
  },
  statuses: {
    LIST: 'statuses:list',
    REORDER: 'statuses:reorder',
    // pushed
    CHANGED: 'statuses:changed',
  },
  views: {
    LIST: 'views:list',
    SAVE: 'views:save',
  },
  projects: {
    GET: 'projects:get',
    GET_ONE: 'projects:getOne',
    CREATE: 'projects:create',
    UPDATE: 'projects:update',
    DELETE: 'projects:delete',
    LIST_ASSETS: 'projects:listAssets',
    UPLOAD_ASSET: 'projects:uploadAsset',
    DELETE_ASSET: 'projects:deleteAsset',
    // pushed
    CHANGED: 'projects:changed',
  },
  folders: {
    GET: 'folders:get',
    CREATE: 'folders:create',
    UPDATE: 'folders:update',
    DELETE: 'folders:delete',
    // pushed
    CHANGED: 'folders:changed',
  },
  projectFolders: {
    GET: 'projectFolders:get',
    CREATE: 'projectFolders:create',
    UPDATE: 'projectFolders:update',
    DELETE: 'projectFolders:delete',
    // pushed
    CHANGED: 'projectFolders:changed',
  },
  entityFolders: {
    GET: 'entityFolders:get',
    CREATE: 'entityFolders:create',
    UPDATE: 'entityFolders:update',
    DELETE: 'entityFolders:delete',
    SET_MEMBER: 'entityFolders:setMember',
    // pushed
    CHANGED: 'entityFolders:changed',
  },
} as const;
