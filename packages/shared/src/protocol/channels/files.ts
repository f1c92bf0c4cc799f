/**
 * Holds the wire strings for reading and writing files and attachments, listing and searching
 * directories, picking a folder and asking for a git branch. No string here has a row in
 * `BroadcastEventMap`: these are requests only.
 */
export const FILE_CHANNELS = {
  file: {
    READ: 'file:read',
    STAT: 'file:stat',
    READ_BINARY: 'file:readBinary',
    READ_DATA_URL: 'file:readDataUrl',
    READ_PREVIEW_DATA_URL: 'file:readPreviewDataUrl',
    READ_ATTACHMENT: 'file:readAttachment',
    READ_USER_ATTACHMENT: 'file:readUserAttachment',
    CHECK_ATTACHMENT: 'file:checkAttachment',
    STORE_ATTACHMENT: 'file:storeAttachment',
    WRITE: 'file:write',
    GENERATE_THUMBNAIL: 'file:generateThumbnail',
    OPEN_DIALOG: 'file:openDialog',
    LIST_WORKSPACE_FILES: 'file:listWorkspaceFiles',
  },
  fs: {
    LIST_DIRECTORY: 'fs:listDirectory',
    SEARCH: 'fs:search',
  },
  dialog: {
    OPEN_FOLDER: 'dialog:openFolder',
  },
  git: {
    GET_BRANCH: 'git:getBranch',
  },
} as const;
