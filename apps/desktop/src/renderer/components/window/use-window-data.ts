import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import type { SendMessageKey } from '@velto/shared/config/types';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { StatusConfig } from '@velto/shared/statuses/types';
import { useCallback, useEffect, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';

/** Connections with their sign-in state, kept current. Undefined until the first answer. */
export function useLlmConnections() {
  const [connections, setConnections] = useState<LlmConnectionWithStatus[]>();
  const refresh = useCallback(() => desktopApi().listLlmConnectionsWithStatus().then(setConnections), []);
  useEffect(() => {
    refresh().catch(() => setConnections((known) => known ?? []));
    return desktopApi().onLlmConnectionsChanged(() => void refresh().catch(() => undefined));
  }, [refresh]);
  return { connections, refresh };
}

interface WorkspaceData {
  sessionStatuses: StatusConfig[];
  enabledModes: PermissionMode[];
  sendMessageKey: SendMessageKey;
}

const INITIAL: WorkspaceData = { sessionStatuses: [], enabledModes: [], sendMessageKey: 'enter' };

/** Settings that shape the chat. What a server does not answer keeps its default. */
export function useWorkspaceData(workspaceId: string): WorkspaceData {
  const [data, setData] = useState(INITIAL);
  useEffect(() => {
    let isCurrent = true;
    const take = <T>(request: Promise<T>, apply: (value: T) => Partial<WorkspaceData>) =>
      request.then(
        (value) => isCurrent && setData((known) => ({ ...known, ...apply(value) })),
        () => undefined,
      );
    const api = desktopApi();
    void take(api.listStatuses(workspaceId), (sessionStatuses) => ({ sessionStatuses: sessionStatuses ?? [] }));
    void take(api.getSendMessageKey(), (sendMessageKey) => ({ sendMessageKey: sendMessageKey ?? 'enter' }));
    void take(api.getWorkspaceSettings(workspaceId), (settings) => ({
      enabledModes: settings?.cyclablePermissionModes ?? [],
    }));
    return () => {
      isCurrent = false;
    };
  }, [workspaceId]);
  return data;
}
