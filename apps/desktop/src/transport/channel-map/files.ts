import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { DirectoryListingResult, FileSearchResult } from '@velto/shared/protocol/host';
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { invoke, type ChannelMap } from './entry.ts';

export const files = {
  readFile: invoke<(path: string) => string>(C.file.READ),
  readFileBinary: invoke<(path: string) => Uint8Array<ArrayBuffer>>(C.file.READ_BINARY),
  readFileDataUrl: invoke<(path: string) => string>(C.file.READ_DATA_URL),
  readFilePreviewDataUrl: invoke<(path: string, maxSize?: number) => string>(C.file.READ_PREVIEW_DATA_URL),
  writeFile: invoke<(path: string, content: string) => void>(C.file.WRITE),
  generateThumbnail: invoke<(base64: string, mimeType: string) => string | null>(C.file.GENERATE_THUMBNAIL),
  listWorkspaceFiles: invoke<(workspaceId?: string) => WorkspaceFile[]>(C.file.LIST_WORKSPACE_FILES),
  listServerDirectory: invoke<(path: string) => DirectoryListingResult>(C.fs.LIST_DIRECTORY),
  searchFiles: invoke<(basePath: string, query: string) => FileSearchResult[]>(C.fs.SEARCH),
  /** The text of an SVG, the data URL of any other image, or null. */
  readWorkspaceImage: invoke<(workspaceId: string, relativePath: string) => string | null>(C.workspace.READ_IMAGE),
  writeWorkspaceImage: invoke<(workspaceId: string, relativePath: string, base64: string, mimeType: string) => void>(
    C.workspace.WRITE_IMAGE,
  ),
  openFile: invoke<(path: string) => void>(C.shell.OPEN_FILE),
  showInFolder: invoke<(path: string) => void>(C.shell.SHOW_IN_FOLDER),
  openUrl: invoke<(url: string) => void>(C.shell.OPEN_URL),
  /** Empty when the user cancels. */
  openFileDialog: invoke<() => string[]>(C.file.OPEN_DIALOG),
  openFolderDialog: invoke<() => string | null>(C.dialog.OPEN_FOLDER),
} satisfies ChannelMap;
