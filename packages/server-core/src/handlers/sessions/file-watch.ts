import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { RpcServer } from '../../transport/types.ts';
import type { Logger } from '../../platform/types.ts';
import { watchFolderTree } from './folder-tree-watch.ts';

const DEBOUNCE_MS = 100;

interface WatchEntry {
  stop: () => void;
  debounceTimer?: NodeJS.Timeout;
}

/** Client id to the one session folder that the client watches. */
const clientSessionWatches = new Map<string, WatchEntry>();

/** Called when a client stops watching, and when its connection closes. */
export function cleanupSessionFileWatchForClient(clientId: string): void {
  const entry = clientSessionWatches.get(clientId);
  clientSessionWatches.delete(clientId);
  entry?.stop();
  clearTimeout(entry?.debounceTimer);
}

/** The session's own file changes with every message, and hidden names are our temporary ones. */
const isOfInterest = (path: string) => !(path.includes('session.jsonl') || path.startsWith('.'));

export function watchSessionFiles(
  server: Pick<RpcServer, 'push'>,
  logger: Logger,
  clientId: string,
  sessionId: string,
  folder: string,
): void {
  cleanupSessionFileWatchForClient(clientId);
  const notify = () => server.push(RPC_CHANNELS.sessions.FILES_CHANGED, { to: 'client', clientId }, sessionId);
  try {
    const changed = (path: string) => {
      if (clientSessionWatches.get(clientId) !== entry || !isOfInterest(path)) return;
      clearTimeout(entry.debounceTimer);
      entry.debounceTimer = setTimeout(notify, DEBOUNCE_MS);
    };
    // The folder of a deleted session ends its watch with an error, which must not end the server.
    const onError = (error: Error) => logger.warn('Session file watcher ended:', sessionId, error);
    const entry: WatchEntry = { stop: watchFolderTree(folder, changed, onError) };
    clientSessionWatches.set(clientId, entry);
  } catch (error) {
    logger.error('Failed to start session file watcher:', error);
  }
}
