import { messageOf } from '@velto/shared/utils/message-of';
import type { RpcServer } from './types.ts';

export const CLIENT_OPEN_EXTERNAL = 'client:openExternal';
export const CLIENT_OPEN_PATH = 'client:openPath';
export const CLIENT_SHOW_IN_FOLDER = 'client:showItemInFolder';
export const CLIENT_CONFIRM_DIALOG = 'client:confirmDialog';
export const CLIENT_OPEN_FILE_DIALOG = 'client:openFileDialog';
export const CLIENT_BROWSER_INVOKE = 'client:browser:invoke';

/** What a desktop window does for the server of its own machine; others may not ask it to open paths. */
export const LOCAL_CLIENT_CAPABILITIES: readonly string[] = [
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
  CLIENT_CONFIRM_DIALOG,
  CLIENT_OPEN_FILE_DIALOG,
  CLIENT_BROWSER_INVOKE,
];

export interface ConfirmDialogSpec {
  type: string;
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  /** The button that closing the box counts as. */
  cancelId: number;
}

export interface FileDialogSpec {
  title?: string;
  defaultPath?: string;
  properties: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory')[];
  filters?: { name: string; extensions: string[] }[];
  /** For who has a chooser of its own, where the system has none. */
  isSystemOnly?: boolean;
}

export interface FileDialogResult {
  canceled: boolean;
  filePaths: string[];
  /** The system has no such dialog, and nobody was asked. */
  isUnavailable?: boolean;
}

/** One call of the desktop's browser panes, made for an agent of the server. */
export interface BrowserCapabilityRequest {
  v: 1;
  method: string;
  args: unknown[];
  sessionId: string;
  workspaceId: string;
  /** An older server leaves it out. */
  permissionMode?: string;
}

type Caller = Pick<RpcServer, 'invokeClient'>;

type OpenExternalResult = { opened: true } | { opened: false; error: string; authUrl: string };

/** Never fails: a caller that cannot open the link shows `authUrl` to the user instead. */
export async function requestClientOpenExternal(
  server: Caller,
  clientId: string,
  url: string,
): Promise<OpenExternalResult> {
  try {
    await server.invokeClient(clientId, CLIENT_OPEN_EXTERNAL, url);
    return { opened: true };
  } catch (error) {
    const code = (error as { code?: unknown }).code ?? 'UNKNOWN';
    return { opened: false, error: `${String(code)}: ${messageOf(error)}`, authUrl: url };
  }
}

/** Never fails; `error` is present when the file was not opened. */
export async function requestClientOpenPath(
  server: Caller,
  clientId: string,
  path: string,
): Promise<{ error?: string }> {
  try {
    return (
      ((await server.invokeClient(clientId, CLIENT_OPEN_PATH, path)) as { error?: string } | null | undefined) ?? {}
    );
  } catch (error) {
    return { error: messageOf(error) };
  }
}

export async function requestClientShowInFolder(server: Caller, clientId: string, path: string): Promise<void> {
  await server.invokeClient(clientId, CLIENT_SHOW_IN_FOLDER, path);
}

export async function requestClientConfirmDialog(
  server: Caller,
  clientId: string,
  spec: ConfirmDialogSpec,
): Promise<{ response: number }> {
  return (await server.invokeClient(clientId, CLIENT_CONFIRM_DIALOG, spec)) as { response: number };
}

export async function requestClientOpenFileDialog(
  server: Caller,
  clientId: string,
  spec: FileDialogSpec,
): Promise<FileDialogResult> {
  return (await server.invokeClient(clientId, CLIENT_OPEN_FILE_DIALOG, spec)) as FileDialogResult;
}

export function requestClientBrowserInvoke(
  server: Caller,
  clientId: string,
  request: BrowserCapabilityRequest,
): Promise<unknown> {
  return server.invokeClient(clientId, CLIENT_BROWSER_INVOKE, request);
}
