/*
 * Asks `findActingParts` about a folder and, if it reports anything, lists that line by line in a
 * dialog whose answer is the result.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { ForeignBlock } from '@velto/ui';
import { desktopApi } from '../../lib/desktop-api.ts';
import { confirm } from '../ui/confirm.ts';

/** For a folder that has been a workspace, perhaps somebody else's. */
export async function confirmTrust(folderPath: string): Promise<boolean> {
  const parts = await desktopApi().findActingParts(folderPath);
  // No dialog here, so callers can't tell this from the user's consent.
  if (parts.length === 0) return true;
  return confirm({
    title: i18n.t('workspace.trustFolder'),
    description: (
      <>
        {i18n.t('workspace.trustFolderDesc')}
        <ForeignBlock className="mt-3">{parts.join('\n')}</ForeignBlock>
      </>
    ),
    confirmLabel: i18n.t('common.open'),
  });
}
