/*
 * Tabulates the requests for reading, writing, finding and opening files, with no listeners among
 * them.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, type ChannelMap } from './entry.ts';

/**
 * The method name does not tell the channel's group: `openFileDialog` lies under `file` but
 * `openFolderDialog` under `dialog`, and the workspace images lie under `workspace`.
 */
export const files = {
  readFile: invoke(C.file.READ),
  statFile: invoke(C.file.STAT),
  readFileBinary: invoke(C.file.READ_BINARY),
  readFileDataUrl: invoke(C.file.READ_DATA_URL),
  readFilePreviewDataUrl: invoke(C.file.READ_PREVIEW_DATA_URL),
  writeFile: invoke(C.file.WRITE),
  generateThumbnail: invoke(C.file.GENERATE_THUMBNAIL),
  listWorkspaceFiles: invoke(C.file.LIST_WORKSPACE_FILES),
  listServerDirectory: invoke(C.fs.LIST_DIRECTORY),
  searchFiles: invoke(C.fs.SEARCH),
  readWorkspaceImage: invoke(C.workspace.READ_IMAGE),
  writeWorkspaceImage: invoke(C.workspace.WRITE_IMAGE),
  openFile: invoke(C.shell.OPEN_FILE),
  showInFolder: invoke(C.shell.SHOW_IN_FOLDER),
  openUrl: invoke(C.shell.OPEN_URL),
  openFileDialog: invoke(C.file.OPEN_DIALOG),
  openFolderDialog: invoke(C.dialog.OPEN_FOLDER),
} satisfies ChannelMap;
