import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, type ChannelMap, type Untyped } from './entry.ts';

export const files = {
  readFile: invoke<Untyped>(C.file.READ),
  readFileBinary: invoke<Untyped>(C.file.READ_BINARY),
  readFileDataUrl: invoke<Untyped>(C.file.READ_DATA_URL),
  readFilePreviewDataUrl: invoke<Untyped>(C.file.READ_PREVIEW_DATA_URL),
  writeFile: invoke<Untyped>(C.file.WRITE),
  generateThumbnail: invoke<Untyped>(C.file.GENERATE_THUMBNAIL),
  listWorkspaceFiles: invoke<Untyped>(C.file.LIST_WORKSPACE_FILES),
  listServerDirectory: invoke<Untyped>(C.fs.LIST_DIRECTORY),
  searchFiles: invoke<Untyped>(C.fs.SEARCH),
  readWorkspaceImage: invoke<Untyped>(C.workspace.READ_IMAGE),
  writeWorkspaceImage: invoke<Untyped>(C.workspace.WRITE_IMAGE),
  openFile: invoke<Untyped>(C.shell.OPEN_FILE),
  showInFolder: invoke<Untyped>(C.shell.SHOW_IN_FOLDER),
  openUrl: invoke<Untyped>(C.shell.OPEN_URL),
  openFileDialog: invoke<Untyped>(C.file.OPEN_DIALOG),
  openFolderDialog: invoke<Untyped>(C.dialog.OPEN_FOLDER),
} satisfies ChannelMap;
