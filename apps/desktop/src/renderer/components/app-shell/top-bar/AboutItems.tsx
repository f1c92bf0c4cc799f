/*
 * Gives the menu two rows: one that follows the update from check to download to install, and one
 * that tells the version. The update row is left out while there is no update info. A click on it
 * installs once the update is ready and checks for one before that.
 */
import { StyledDropdownMenuItem } from '@velto/ui';
import { Download, Info } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useUpdateChecker } from '../../../hooks/desktop/use-update-checker.ts';
import { run, tellVersion } from './menu-commands.ts';

/** The menu's rows about the application itself: its update, as far as that has come, and its version. */
export function AboutItems() {
  const { t } = useTranslation();
  const { updateInfo, isDownloading, isReadyToInstall, downloadProgress, checkForUpdates, installUpdate } =
    useUpdateChecker();
  const version = updateInfo?.latestVersion;
  // Shown only while nothing is ready to install; a ready update takes precedence over both texts.
  const unready = isDownloading
    ? t('menu.downloadingUpdate', { percent: downloadProgress })
    : t('menu.checkForUpdates');
  return (
    <>
      {updateInfo && (
        <StyledDropdownMenuItem
          disabled={isDownloading}
          onClick={() => run(isReadyToInstall ? installUpdate : checkForUpdates)}
        >
          <Download />
          {isReadyToInstall ? t('menu.installUpdateVersion', { version }) : unready}
        </StyledDropdownMenuItem>
      )}
      <StyledDropdownMenuItem onClick={() => run(tellVersion)}>
        <Info />
        {t('menu.aboutVeltoAgents')}
      </StyledDropdownMenuItem>
    </>
  );
}
