/*
 * Draws the share button of a chat and its menu, whose entries depend on whether the chat has a
 * shared link. The work is done by the functions of the sharing module; this component keeps no
 * state and changes its look when sharedUrl changes.
 */
import { IconButton, PopupMenu, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { Cloud, CloudOff, CloudUpload, Copy, Globe, ListChecks, RefreshCw, Share } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { copyShareLink, openShareLink, revokeShare, shareChat, updateShare } from '../sharing/share.ts';

interface ShareMenuProps {
  sessionId: string;
  sharedUrl?: string;
  onSelectMessages: () => void;
}

export function ShareMenu({ sessionId, sharedUrl, onSelectMessages }: ShareMenuProps) {
  const { t } = useTranslation();
  // Both menus hold this entry, because messages can be selected with or without an existing link.
  const select = { Icon: ListChecks, label: t('chat.selectMessagesToShare'), run: onSelectMessages };
  // A shared chat gets four entries here and 'stop sharing' below a line; one that is not shared
  // gets two. An empty sharedUrl counts as not shared.
  const items = sharedUrl
    ? [
        { Icon: Globe, label: t('sessionMenu.openInBrowser'), run: () => openShareLink(sharedUrl) },
        { Icon: Copy, label: t('sessionMenu.copyLink'), run: () => copyShareLink(sharedUrl) },
        { Icon: RefreshCw, label: t('sessionMenu.updateShare'), run: () => updateShare(sessionId) },
        select,
      ]
    : [{ Icon: CloudUpload, label: t('chat.shareOnline'), run: () => shareChat(sessionId) }, select];
  // The labels serve as React keys, so no two entries of one menu may have the same label.
  return (
    <PopupMenu
      trigger={
        <IconButton
          icon={sharedUrl ? <Cloud className="text-accent fill-current" /> : <Share />}
          label={t(sharedUrl ? 'chat.sharedOptions' : 'chat.shareSession')}
        />
      }
      align="end"
    >
      {items.map(({ Icon, label, run }) => (
        <StyledDropdownMenuItem key={label} onClick={() => void run()}>
          <Icon />
          {label}
        </StyledDropdownMenuItem>
      ))}
      {sharedUrl && (
        <>
          <StyledDropdownMenuSeparator />
          <StyledDropdownMenuItem variant="destructive" onClick={() => void revokeShare(sessionId)}>
            <CloudOff />
            {t('sessionMenu.stopSharing')}
          </StyledDropdownMenuItem>
        </>
      )}
    </PopupMenu>
  );
}
