/*
 * Shows the sharing part of a session's menu, which follows from the session's share link alone.
 * Every click is handed to the share functions, and the menu changes form once the session comes
 * back with a link or without one.
 */
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { CloudUpload, Copy, Globe, Link2Off, RefreshCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { Submenu } from '../../entities/menu-parts.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { copyShareLink, openShareLink, revokeShare, shareChat, updateShare } from '../sharing/share.ts';

export function ShareMenuItems({ session: { id, sharedUrl } }: { session: SessionMeta }) {
  const { t } = useTranslation();
  // An empty link counts as none. The promise is dropped on purpose with void, as the menu has
  // nothing to do after the click.
  if (!sharedUrl)
    return <MenuEntry icon={CloudUpload} label={t('sessionMenu.share')} onClick={() => void shareChat(id)} />;
  return (
    <Submenu icon={<CloudUpload />} label={t('sessionMenu.shared')}>
      <MenuEntry icon={Globe} label={t('sessionMenu.openInBrowser')} onClick={() => openShareLink(sharedUrl)} />
      <MenuEntry icon={Copy} label={t('sessionMenu.copyLink')} onClick={() => void copyShareLink(sharedUrl)} />
      <MenuEntry icon={RefreshCw} label={t('sessionMenu.updateShare')} onClick={() => void updateShare(id)} />
      <StyledDropdownMenuSeparator />
      <MenuEntry
        icon={Link2Off}
        variant="destructive"
        label={t('sessionMenu.stopSharing')}
        onClick={() => void revokeShare(id)}
      />
    </Submenu>
  );
}
