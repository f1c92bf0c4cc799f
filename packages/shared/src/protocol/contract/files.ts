import type { PackedFiles } from '../packed-files.ts';
import type { DirectoryListingResult, FileSearchResult } from '../host.ts';
import type { WorkspaceFile } from '../sessions.ts';

export interface FileStat {
  size: number;
  mtime: number;
}

/** In bytes. A file that ends earlier gives less. */
export interface FilePart {
  from: number;
  length: number;
}

export interface FilesContract {
  'file:read': (path: string) => string;
  /** Null for what is no file that the caller may read. */
  'file:stat': (path: string) => FileStat | null;
  'file:readBinary': (path: string, part?: FilePart) => Uint8Array<ArrayBuffer>;
  'file:readDataUrl': (path: string) => string;
  'file:readPreviewDataUrl': (path: string, maxSize?: number) => string;
  /** With the text that the change starts from, nothing is saved if the file holds another by now. */
  'file:write': (path: string, content: string, basedOn?: string) => void;
  'file:generateThumbnail': (base64: string, mimeType: string) => string | null;
  'file:listWorkspaceFiles': (workspaceId?: string, options?: { packed?: boolean }) => WorkspaceFile[] | PackedFiles[];
  'fs:listDirectory': (path: string) => DirectoryListingResult;
  'fs:search': (basePath: string, query: string) => FileSearchResult[];
  /** The text of an SVG, the data URL of any other image, or null. */
  'workspace:readImage': (workspaceId: string, relativePath: string) => string | null;
  'workspace:writeImage': (workspaceId: string, relativePath: string, base64: string, mimeType: string) => void;
  'shell:openFile': (path: string) => void;
  'shell:showInFolder': (path: string) => void;
  'shell:openUrl': (url: string) => void;
  /** Empty when the user cancels. */
  'file:openDialog': () => string[];
  /** Fails with "CAPABILITY_UNAVAILABLE" where only the system's dialog will do, and there is none. */
  'dialog:openFolder': (isSystemOnly?: boolean) => string | null;
}
