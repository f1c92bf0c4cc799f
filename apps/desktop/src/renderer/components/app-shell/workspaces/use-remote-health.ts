/*
 * Tests the connection to each remote workspace in a list and returns a function that looks up the
 * result for one workspace. Answers are kept by workspace id and arrive in any order.
 */
import type { Workspace } from '@velto/shared/config/types';
import { useEffect, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useLatest } from '../../../lib/use-latest.ts';

type RemoteHealth = 'checking' | 'ok' | 'error';

/** Tries the servers of the remote ones, all at once, when a list of them opens. Local ones have no health. */
export function useRemoteHealth(workspaces: readonly Workspace[]): (workspace: Workspace) => RemoteHealth | undefined {
  const [answers, setAnswers] = useState<Readonly<Record<string, RemoteHealth>>>({});
  const latest = useLatest(workspaces);
  // The caller may pass a new array at each render. The joined ids stay equal while the same
  // workspaces are listed, so the servers aren't tested again after every answer.
  const ids = workspaces.map(({ id }) => id).join();
  useEffect(() => {
    let isCurrent = true;
    for (const { id, remoteServer } of latest()) {
      if (!remoteServer) continue;
      // Merges into the newest state, so answers that arrive close together don't overwrite each
      // other. After cleanup late answers are dropped.
      const note = (isUp: boolean) => isCurrent && setAnswers((known) => ({ ...known, [id]: isUp ? 'ok' : 'error' }));
      desktopApi()
        .testRemoteConnection(remoteServer.url, remoteServer.token)
        .then(
          ({ ok }) => note(ok),
          () => note(false),
        );
    }
    return () => {
      isCurrent = false;
    };
  }, [ids, latest]);
  // A remote workspace without an answer yet counts as 'checking'; a local one gives undefined.
  return ({ id, remoteServer }) => remoteServer && (answers[id] ?? 'checking');
}
