/*
 * Puts together the whole menu of one session, from sharing and sending through status, labels and
 * places to renaming, opening and deleting. The menu holds hardly any logic: it reads the
 * session's metadata as given, shows each item in the form that fits it, and passes a click on to
 * the shell context, the session actions, the share functions or the desktop API. It has no
 * surrounding dropdown of its own, so it must be rendered inside the content of one. Compact mode
 * adds a title at the top and takes away the item for a new panel.
 */
import { DropdownMenuLabel, StyledDropdownMenuSeparator } from '@velto/ui';
import {
  AppWindow,
  Archive,
  ArchiveRestore,
  CloudUpload,
  Columns2,
  Copy,
  Flag,
  FlagOff,
  FolderOpen,
  Globe,
  Link2Off,
  MailOpen,
  Pencil,
  RefreshCw,
  Trash2,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext, useIsWorkElsewhere } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { getFileManagerName } from '../../../lib/platform.ts';
import { getSessionStatus, hasMessagesMeta, hasUnreadMeta } from '../../../lib/sessions/display/session-state.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { Submenu } from '../../entities/menu-parts.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { copyShareLink, openShareLink, revokeShare, shareChat, updateShare } from '../sharing/share.ts';
import { MessagingSessionMenuItem } from './MessagingSessionMenuItem.tsx';
import { OrganiseItems, SendToWorkspaceItem } from './session-menu-items.tsx';
import { useLabelToggles } from './use-label-toggles.ts';
import { useSessionActions } from './use-session-actions.ts';

/**
 * Whether the session has a share link decides the form: without one, a single item that shares
 * it, and with one, a submenu to manage the link. Opening and copying work on the link itself,
 * whereas updating and revoking go by the session's id.
 */
export function ShareMenuItems({ session: { id, sharedUrl } }: { session: SessionMeta }) {
  const { t } = useTranslation();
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

interface SessionMenuProps {
  session: SessionMeta;
  /**
   * Gets the whole session and not just its id. The menu only reports the wish, and asking for the
   * new name is left to the caller.
   */
  onRename: (session: SessionMeta) => void;
}

/**
 * The ways to open a session elsewhere or to reach its folder. Copying the path stays available
 * for a remote workspace, where showing the folder is disabled, since a path is of use without
 * being on that machine.
 */
function OpeningItems({ id }: { id: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId, isCompactMode } = useAppShellContext();
  const { showInFinder, copyPath } = useSessionActions();
  // The server would open it on its own screen.
  const isRemote = useIsWorkElsewhere();
  // The window opens in the active workspace. The call's promise isn't awaited by the menu, so a
  // failure has to be caught here to reach the user.
  const openWindow = () => void desktopApi().openSessionInNewWindow(activeWorkspaceId, id).catch(showFailure);
  return (
    <>
      {!isCompactMode && (
        <MenuEntry
          icon={Columns2}
          label={t('sessionMenu.openInNewPanel')}
          onClick={() => navigate(routes.view.allSessions(id), { newPanel: true })}
        />
      )}
      <MenuEntry icon={AppWindow} label={t('sessionMenu.openInNewWindow')} onClick={openWindow} />
      <MenuEntry
        icon={FolderOpen}
        label={t('sessionMenu.showInFileManager', { fileManager: getFileManagerName(t) })}
        disabled={isRemote}
        onClick={() => showInFinder(id)}
      />
      <MenuEntry icon={Copy} label={t('sessionMenu.copyPath')} onClick={() => copyPath(id)} />
    </>
  );
}

/** The items of a session's menu, in the list and behind a chat's title. */
export function SessionMenu({ session, onRename }: SessionMenuProps) {
  const { t } = useTranslation();
  // Status and unread changes go through the shell, while flagging, archiving, moving and deleting
  // go through the session actions below.
  const { isCompactMode, onSessionStatusChange, onMarkSessionUnread } = useAppShellContext();
  const actions = useSessionActions();
  // Both flags choose the icon and the label, and a click sends their opposite. With isFlagged
  // unset the item reads as "flag" and sends true.
  const { id, isFlagged, isArchived } = session;
  // The hook holds the applied labels and turns a toggle into a new list, which goes out as one
  // setLabels command. A session without labels starts from an empty list. The menu must show
  // appliedLabelIds and not session.labels, or its checkmarks would bypass the hook.
  const { appliedLabelIds, toggleLabel } = useLabelToggles(id, session.labels ?? [], (labels) =>
    desktopApi().sessionCommand(id, { type: 'setLabels', labels }).catch(showFailure),
  );
  // An unset project or folder is passed on as null, which means "in none". Left undefined it
  // would mean that several sessions differ, and that can't be so for one. The item to mark as
  // unread appears only for a session that has messages and isn't unread already, as it would
  // otherwise change nothing.
  return (
    <>
      {/* As a sheet it covers the row that it belongs to. */}
      {isCompactMode && (
        <DropdownMenuLabel>
          <span className="block truncate">{getSessionTitle(session)}</span>
        </DropdownMenuLabel>
      )}
      <ShareMenuItems session={session} />
      <SendToWorkspaceItem sessionIds={[id]} />
      <MessagingSessionMenuItem sessionId={id} />
      <StyledDropdownMenuSeparator />
      <OrganiseItems
        statusId={getSessionStatus(session)}
        labelIds={appliedLabelIds}
        projectId={session.projectId ?? null}
        folderId={session.folderId ?? null}
        setStatus={(statusId) => onSessionStatusChange(id, statusId)}
        toggleLabel={toggleLabel}
        setProject={(projectId) => actions.setProject(id, projectId)}
        setFolder={(folderId) => actions.setFolder(id, folderId)}
      />
      <MenuEntry
        icon={isFlagged ? FlagOff : Flag}
        label={t(isFlagged ? 'sessionMenu.unflag' : 'sessionMenu.flag')}
        onClick={() => actions.setFlagged(id, !isFlagged)}
      />
      <MenuEntry
        icon={isArchived ? ArchiveRestore : Archive}
        label={t(isArchived ? 'sessionMenu.unarchive' : 'sessionMenu.archive')}
        onClick={() => actions.setArchived(id, !isArchived)}
      />
      {!hasUnreadMeta(session) && hasMessagesMeta(session) && (
        <MenuEntry icon={MailOpen} label={t('sessionMenu.markUnread')} onClick={() => onMarkSessionUnread(id)} />
      )}
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={Pencil} label={t('common.rename')} onClick={() => onRename(session)} />
      <MenuEntry icon={RefreshCw} label={t('sessionMenu.regenerateTitle')} onClick={() => actions.refreshTitle(id)} />
      <StyledDropdownMenuSeparator />
      <OpeningItems id={id} />
      <StyledDropdownMenuSeparator />
      <MenuEntry
        icon={Trash2}
        variant="destructive"
        label={t('common.delete')}
        onClick={() => void actions.remove(id)}
      />
    </>
  );
}
