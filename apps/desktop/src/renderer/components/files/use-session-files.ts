import type { SessionFile } from '@velto/shared/protocol/sessions';
import { useEffect, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import * as storage from '../../lib/storage.ts';
import { toggled } from '../../lib/toggled.ts';

const KEY = storage.KEYS.sessionFilesExpandedFolders;

export const collectDirectoryPaths = (files: SessionFile[]): string[] =>
  files.flatMap(({ type, path, children = [] }) =>
    type === 'directory' ? [path, ...collectDirectoryPaths(children)] : [],
  );

/** The server ends a watch with its connection. Never rejects. */
export async function restoreSessionFileWatch(sessionId: string, reloadFiles: () => Promise<void>): Promise<void> {
  await desktopApi()
    .watchSessionFiles(sessionId)
    .catch((error: unknown) => console.error(`[SessionFiles] Failed to restore file watch for ${sessionId}:`, error));
  await reloadFiles().catch((error: unknown) =>
    console.error(`[SessionFiles] Failed to reload files for ${sessionId} after reconnect:`, error),
  );
}

function readExpanded(sessionId: string): string[] {
  const stored = storage.get<unknown>(KEY, [], sessionId);
  return Array.isArray(stored) ? stored : [];
}

/** The first folders that a session has are all open; later ones start closed. */
function expandAtFirstSight(sessionId: string, files: SessionFile[]): string[] | undefined {
  const folders = collectDirectoryPaths(files);
  if (folders.length === 0 || storage.getRaw(KEY, sessionId) !== null) return undefined;
  storage.set(KEY, folders, sessionId);
  return folders;
}

/** The server watches for one tree at a time, and a popover that closes is gone only after the next one has opened. */
let latestWatch: object | undefined;

/** The tree of one session's folder, kept current. Its owner is keyed by the session. */
export function useSessionFiles(sessionId: string) {
  const [files, setFiles] = useState<SessionFile[] | 'loading' | 'failed'>('loading');
  const [expanded, setExpanded] = useState(() => readExpanded(sessionId));
  useEffect(() => {
    const api = desktopApi();
    let lastRequest = 0;
    const load = async () => {
      const request = ++lastRequest;
      const list = await api
        .getSessionFiles(sessionId)
        .catch((error: unknown) => console.error('Failed to load session files:', error));
      if (request !== lastRequest) return;
      setFiles(list ?? 'failed');
      const opened = expandAtFirstSight(sessionId, list ?? []);
      if (opened) setExpanded(opened);
    };
    void load();
    const watch = {};
    latestWatch = watch;
    // Without the watch the tree only stands still, until the next connection.
    api.watchSessionFiles(sessionId).catch(() => {});
    const endChanges = api.onSessionFilesChanged((changedId) => changedId === sessionId && void load());
    const endReconnects = api.onReconnected(() => void restoreSessionFileWatch(sessionId, load));
    return () => {
      lastRequest++;
      endChanges();
      endReconnects();
      if (latestWatch === watch) api.unwatchSessionFiles().catch(() => {});
    };
  }, [sessionId]);
  const toggle = (path: string) => {
    const next = toggled(expanded, path);
    storage.set(KEY, next, sessionId);
    setExpanded(next);
  };
  return { files, expanded, toggle };
}
