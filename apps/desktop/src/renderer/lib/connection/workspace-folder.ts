import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { desktopApi } from '../desktop-api.ts';

/** A drive that goes tells no watcher. */
const LOOK_EVERY_MS = 5000;

const returns = new EventTarget();

/** For what could not be read while the folder was away. */
export function onWorkspaceFolderBack(listener: () => void): () => void {
  returns.addEventListener('back', listener);
  return () => returns.removeEventListener('back', listener);
}

/** Tells when the workspace's folder goes away, and when it is back. Returns what ends the looking. */
export function followWorkspaceFolder(workspaceId: string, onChange: (isAway: boolean) => void): () => void {
  const api = desktopApi();
  let wasAway = false;
  let isEnded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const look = async () => {
    // A line that is down has a banner of its own.
    const isAway = api.isChannelAvailable(RPC_CHANNELS.workspace.IS_AWAY)
      ? await api.isWorkspaceAway(workspaceId).catch(() => wasAway)
      : wasAway;
    if (isEnded) return;
    clearTimeout(timer);
    timer = setTimeout(() => void look(), LOOK_EVERY_MS);
    if (isAway === wasAway) return;
    wasAway = isAway;
    onChange(isAway);
    if (!isAway) returns.dispatchEvent(new Event('back'));
  };
  void look();
  // Opened at its new place it is back, and nobody should read for seconds that it isn't.
  const stopHearing = api.onWorkspacesChanged(() => void look());
  return () => {
    isEnded = true;
    stopHearing();
    clearTimeout(timer);
    onChange(false);
  };
}
