/*
 * Ties menu commands to what carries them out: two tables give a function for an id, and run calls
 * one and reports its rejection. Much of it is passed on to the desktop bridge, which also answers
 * for debug mode and, where there is an updater, for the version.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { APP_VERSION } from '@velto/shared/version';
import { useEffect, useState } from 'react';
import type { MenuRole } from '../../../../shared/menu-schema.ts';
import { checkForUpdates, installUpdate } from '../../../hooks/desktop/use-update-checker.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { reloadPage } from '../../ui/leave-page.ts';
import { toast } from '../../ui/toaster.tsx';

/**
 * Typed by MenuRole, so a role without an entry fails to compile. The arrows put off desktopApi()
 * until a command is called.
 */
export const ROLE_COMMANDS: Readonly<Record<MenuRole, () => Promise<unknown>>> = {
  undo: () => desktopApi().menuUndo(),
  redo: () => desktopApi().menuRedo(),
  cut: () => desktopApi().menuCut(),
  copy: () => desktopApi().menuCopy(),
  paste: () => desktopApi().menuPaste(),
  selectAll: () => desktopApi().menuSelectAll(),
  zoomIn: () => desktopApi().menuZoomIn(),
  zoomOut: () => desktopApi().menuZoomOut(),
  resetZoom: () => desktopApi().menuZoomReset(),
  minimize: () => desktopApi().menuMinimize(),
  zoom: () => desktopApi().menuMaximize(),
};
export const DEBUG_COMMANDS: Readonly<Record<string, () => Promise<unknown>>> = {
  checkForUpdates,
  installUpdate,
  // Shows a message and resets nothing. The async is there to give the promise that the table's
  // type demands.
  resetToDefaults: async () =>
    toast.info(i18n.t('menu.resetToDefaultsTitle'), { description: i18n.t('menu.resetToDefaultsDetail') }),
  reload: reloadPage,
  forceReload: () => desktopApi().menuForceReload(),
  toggleDevTools: () => desktopApi().menuToggleDevTools(),
};
export const run = (command: () => Promise<unknown>) => void command().catch(reportError);

export const hasUpdater = (): boolean => desktopApi().isChannelAvailable(RPC_CHANNELS.update.GET_INFO);

export async function tellVersion(): Promise<void> {
  const version = hasUpdater() ? (await desktopApi().getUpdateInfo()).currentVersion : APP_VERSION;
  toast.info(i18n.t('menu.version', { version }));
}

export function useDebugMode(): boolean {
  const [isDebugMode, setDebugMode] = useState(false);
  // Asked once per mount. Until the answer comes, and also when the call fails, the mode counts as
  // off.
  useEffect(() => {
    desktopApi()
      .isDebugMode()
      .then((isOn) => setDebugMode(Boolean(isOn)))
      .catch(() => undefined);
  }, []);
  return isDebugMode;
}
