import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { useTransportConnectionState } from './use-transport-connection-state.ts';
import { failWith } from '../../components/ui/show-failure.ts';

export interface DirectoryPicker {
  pickDirectory: () => Promise<void>;
  /** While this holds, the caller draws the browser of the server's folders. */
  showServerBrowser: boolean;
  serverBrowserMode: 'browse' | 'manual';
  cancelServerBrowser: () => void;
  confirmServerBrowser: (path: string) => void;
  isRemote: boolean;
}

/**
 * Lets the user choose a folder of the machine that serves the workspace. Only a thin client makes a new
 * workspace there, too; in any other window this machine does, where a path of that server means nothing.
 */
export function useDirectoryPicker(
  onSelect: (path: string) => void,
  { isForNewWorkspace = false } = {},
): DirectoryPicker {
  const isRemote = useTransportConnectionState()?.mode === 'remote';
  const [showServerBrowser, setShowServerBrowser] = useState(false);
  const canBrowse = (isRemote || showServerBrowser) && desktopApi().isChannelAvailable(RPC_CHANNELS.fs.LIST_DIRECTORY);
  const pickDirectory = async () => {
    let canBrowseHere = false;
    try {
      // Asked now: before the first state has come, a remote window would offer this machine's folders.
      const { mode } = await desktopApi().getTransportConnectionState();
      if (mode === 'remote' && (!isForNewWorkspace || desktopApi().isThinClient())) return setShowServerBrowser(true);
      // The browser lists the folders of the workspace's server, which is this machine in a local window.
      canBrowseHere = mode !== 'remote';
      const path = await desktopApi().openFolderDialog(canBrowseHere);
      if (path) onSelect(path);
    } catch (error) {
      if (canBrowseHere && (error as { code?: string }).code === 'CAPABILITY_UNAVAILABLE')
        return setShowServerBrowser(true);
      failWith(i18n.t('toast.failedToOpenFolderPicker'))(error);
    }
  };
  return {
    pickDirectory,
    showServerBrowser,
    serverBrowserMode: canBrowse ? 'browse' : 'manual',
    cancelServerBrowser: () => setShowServerBrowser(false),
    confirmServerBrowser: (path) => {
      setShowServerBrowser(false);
      onSelect(path);
    },
    isRemote,
  };
}
