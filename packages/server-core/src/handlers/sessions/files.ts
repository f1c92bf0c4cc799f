/*
 * Serves the files that belong to chats: lists them for one session or a whole workspace, watches
 * a session's folder for the asking client, and reads and writes its notes. Handlers turn a
 * session ID into a folder through `getSessionPath`. Without a folder, reads give an empty answer,
 * while saving notes throws, so that a client doesn't take lost text for saved.
 */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getCanvasPath, listCanvases } from '@velto/shared/air/storage/index';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { unpackFiles } from '@velto/shared/protocol/packed-files';
import { atomicWriteFile } from '@velto/shared/utils/disk/files';
import { rootOf } from '../../domain/workspaces.ts';
import type { RpcServer } from '../../transport/types.ts';
import { callerWorkspace } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { cleanupSessionFileWatchForClient, watchSessionFiles } from './file-watch.ts';
import { ATTACHMENTS, listWorkspaceFiles, scanSessionDirectory, type FilesFolder } from './scan-files.ts';

const C = RPC_CHANNELS.sessions;

const NOTES = 'notes.md';

/** What is attached to a chat on a canvas lies with the canvas, whose other chats may read it too. */
async function listCanvasFolders(workspaceId: string): Promise<FilesFolder[]> {
  const root = rootOf(workspaceId);
  // An empty canvas name becomes undefined. Canvases without an assets folder are dropped, so the
  // scan isn't sent to folders that don't exist.
  return (await listCanvases(root))
    .map(({ id, name }) => ({
      folder: getCanvasPath(root, id, 'assets'),
      sessionId: id,
      sessionTitle: name || undefined,
      category: ATTACHMENTS,
    }))
    .filter(({ folder }) => existsSync(folder));
}

export function registerSessionFileHandlers(server: Pick<RpcServer, 'handle' | 'push'>, deps: HandlerDeps): void {
  const { sessionManager: sessions, platform } = deps;
  const { logger } = platform;

  server.handle(C.GET_FILES, async (_context, sessionId) => {
    const folder = sessions.getSessionPath(sessionId);
    if (!folder) return [];
    // A failed scan is logged and looks to the client like a session without files.
    return scanSessionDirectory(folder).catch((error: unknown) => {
      logger.error('Failed to get session files:', error);
      return [];
    });
  });

  server.handle(RPC_CHANNELS.file.LIST_WORKSPACE_FILES, async (context, asked, options) => {
    const workspaceId = asked ?? callerWorkspace(deps, context);
    // Sessions without a folder fall out here, as `flatMap` adds nothing for an empty array.
    const folders = sessions.getSessions(workspaceId).flatMap(({ id, name }) => {
      const folder = sessions.getSessionPath(id);
      return folder ? [{ folder, sessionId: id, sessionTitle: name }] : [];
    });
    const onCanvases = workspaceId ? await listCanvasFolders(workspaceId) : [];
    const packed = await listWorkspaceFiles([...folders, ...onCanvases], (sessionId, error) =>
      logger.error(`Failed to scan session ${sessionId} for workspace files:`, error),
    );
    // Clients that don't ask for the packed form get the plain list.
    return options?.packed ? packed : unpackFiles(packed);
  });

  server.handle(C.WATCH_FILES, ({ clientId }, sessionId) => {
    // Comes before the folder lookup, so asking for an unknown session still ends the client's
    // earlier watch.
    cleanupSessionFileWatchForClient(clientId);
    const folder = sessions.getSessionPath(sessionId);
    if (folder) watchSessionFiles(server, logger, clientId, sessionId, folder);
  });
  server.handle(C.UNWATCH_FILES, ({ clientId }) => cleanupSessionFileWatchForClient(clientId));

  server.handle(C.GET_NOTES, async (_context, sessionId) => {
    const folder = sessions.getSessionPath(sessionId);
    // Notes that don't exist yet or can't be read are given as an empty text.
    return folder ? readFile(join(folder, NOTES), 'utf8').catch(() => '') : '';
  });
  server.handle(C.SET_NOTES, async (_context, sessionId, content) => {
    const folder = sessions.getSessionPath(sessionId);
    if (!folder) throw new Error(`Session not found: ${sessionId}`);
    try {
      await atomicWriteFile(join(folder, NOTES), String(content ?? ''));
    } catch (error) {
      logger.error('Failed to save session notes:', error);
      // Thrown on after logging, so the client learns that the notes weren't saved.
      throw error;
    }
  });
}
