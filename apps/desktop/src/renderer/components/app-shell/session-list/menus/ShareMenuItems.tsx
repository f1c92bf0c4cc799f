/*
 * Offers the sharing items for a session, chosen by whether it has a shared link. Without one
 * there is a single item that publishes it; with one, a submenu opens or copies the link, updates
 * the share or ends it. The share functions do the work, and the items switch over when the
 * session arrives with a changed sharedUrl.
 */
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { CloudUpload, Copy, Globe, Link2Off, RefreshCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../../atoms/sessions/sessions.ts';
import { copyShareLink, openShareLink, revokeShare, shareChat, updateShare } from '../../../chat/sharing/share.ts';
import { Submenu } from '../../../entities/menu-parts.tsx';
import { MenuAction } from './session-menu-items.tsx';

export function ShareMenuItems({ session: { id, sharedUrl } }: { session: SessionMeta }) {
  const { t } = useTranslation();
  // An empty link counts as not shared; past this line sharedUrl is a non-empty string, as the
  // link items need.
  if (!sharedUrl)
    return <MenuAction icon={CloudUpload} label={t('sessionMenu.share')} onClick={() => void shareChat(id)} />;
  return (
    <Submenu icon={<CloudUpload />} label={t('sessionMenu.shared')}>
      <MenuAction icon={Globe} label={t('sessionMenu.openInBrowser')} onClick={() => openShareLink(sharedUrl)} />
      <MenuAction icon={Copy} label={t('sessionMenu.copyLink')} onClick={() => void copyShareLink(sharedUrl)} />
      <MenuAction icon={RefreshCw} label={t('sessionMenu.updateShare')} onClick={() => void updateShare(id)} />
      <StyledDropdownMenuSeparator />
      <MenuAction
        icon={Link2Off}
        variant="destructive"
        label={t('sessionMenu.stopSharing')}
        onClick={() => void revokeShare(id)}
      />
    </Submenu>
  );
}
