/*
 * Gathers what the chats of a workspace depend on: its settings, the key that sends, the usable
 * connection and the entity lists held in atoms. The connections come into useWorkspaceData as an
 * argument, and a new array of them makes the settings be read again. Settings that arrive pass
 * through state, from which localMcpEnabled is also written to an atom for readers elsewhere. The
 * result is one memoized object, so its identity changes only with its parts.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { useAtomValue, useSetAtom } from 'jotai';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { isSameJson } from '@velto/shared/utils/same';
import { localMcpEnabledAtom } from '../../atoms/entities/source-connections.ts';
import { labelsAtom, skillsAtom, sourcesAtom, statusesAtom } from '../../atoms/entities/workspace-entities.ts';
import { useSwitch } from '../../hooks/use-switch.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { onSettingsChange } from '../../lib/settings-changes.ts';

/** Connections with their sign-in state, kept current. Undefined until the first answer. */
export function useLlmConnections() {
  const [connections, setConnections] = useState<LlmConnectionWithStatus[]>();
  // Rejects when the request fails, so whoever calls the returned refresh has to handle that.
  const refresh = useCallback(() => desktopApi().listLlmConnectionsWithStatus().then(setConnections), []);
  useEffect(() => {
    // A failed first read ends the undefined state with an empty list, unless a push or a
    // reconnect has brought one meanwhile.
    refresh().catch(() => setConnections((known) => known ?? []));
    // A failure here keeps the last list, which is still better than none.
    const catchUp = () => void refresh().catch(() => undefined);
    const stops = [desktopApi().onLlmConnectionsChanged(catchUp), desktopApi().onReconnected(catchUp)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [refresh]);
  return { connections, refresh };
}

interface ChatSettings {
  servedRootPath?: string;
  enabledModes: PermissionMode[];
  localMcpEnabled: boolean;
  defaultLlmConnection?: string;
  workspaceDefaultModel?: string;
}

/**
 * Settings that are missing, or null in a field, become the same values the hook starts with: no
 * modes, local MCP on, and undefined for the rest.
 */
async function readChatSettings(workspaceId: string): Promise<ChatSettings> {
  const settings = await desktopApi().getWorkspaceSettings(workspaceId);
  return {
    servedRootPath: settings?.rootPath,
    enabledModes: settings?.cyclablePermissionModes ?? [],
    localMcpEnabled: settings?.localMcpEnabled ?? true,
    defaultLlmConnection: settings?.defaultLlmConnection ?? undefined,
    workspaceDefaultModel: settings?.model ?? undefined,
  };
}

/** No push tells of these, so they are read again with the connections and whenever a setting may have changed. */
function useChatSettings(workspaceId: string, connections: LlmConnectionWithStatus[]): ChatSettings {
  const [settings, setSettings] = useState<ChatSettings>({
    enabledModes: [],
    localMcpEnabled: true,
  });
  // A read that is still under way when the workspace or the connections change must not overwrite
  // the newer one, so the cleanup marks it as outdated.
  useEffect(() => {
    let isCurrent = true;
    const take = (next: ChatSettings) => {
      // Each read builds a new object with a new enabledModes array. Keeping the known one when
      // the content is equal avoids a render and leaves the memo below valid.
      if (isCurrent) setSettings((known) => (isSameJson(known, next) ? known : next));
    };
    const load = () => void readChatSettings(workspaceId).then(take, () => undefined);
    load();
    const stop = onSettingsChange(load);
    return () => {
      isCurrent = false;
      stop();
    };
  }, [workspaceId, connections]);
  return settings;
}

/** What shapes the chats of a workspace. Reading the lists here keeps them loaded for code that asks the store. */
export function useWorkspaceData(workspaceId: string, connections: LlmConnectionWithStatus[]) {
  const settings = useChatSettings(workspaceId, connections);
  const { servedRootPath, enabledModes, localMcpEnabled, defaultLlmConnection, workspaceDefaultModel } = settings;
  // Asked of this machine, without waiting for a workspace's server: Enter would send what was to go on.
  const { value: sendMessageKey } = useSwitch('sendMessageKey');
  const setLocalMcpEnabled = useSetAtom(localMcpEnabledAtom);
  useEffect(() => setLocalMcpEnabled(localMcpEnabled), [localMcpEnabled, setLocalMcpEnabled]);
  const sessionStatuses = useAtomValue(statusesAtom);
  const labels = useAtomValue(labelsAtom);
  const skills = useAtomValue(skillsAtom);
  const sources = useAtomValue(sourcesAtom);
  // The workspace's own default wins, then the connection marked as default, then the first in the
  // list. If the workspace names 'b' but only 'a' and 'c' exist and 'c' is marked, the result is
  // 'c'; with no connections at all it is undefined.
  const chosen =
    connections.find(({ slug }) => slug === defaultLlmConnection) ?? connections.find(({ isDefault }) => isDefault);
  const workspaceDefaultLlmConnection = (chosen ?? connections[0])?.slug;
  return useMemo(() => {
    // Only an explicit false turns a source off; one without the field counts as enabled.
    const enabledSources = sources.filter(({ config }) => config.enabled !== false);
    return {
      servedRootPath,
      enabledModes,
      sendMessageKey,
      sessionStatuses,
      labels,
      skills,
      enabledSources,
      workspaceDefaultLlmConnection,
      workspaceDefaultModel,
    };
  }, [
    servedRootPath,
    enabledModes,
    sendMessageKey,
    sessionStatuses,
    labels,
    skills,
    sources,
    workspaceDefaultLlmConnection,
    workspaceDefaultModel,
  ]);
}
