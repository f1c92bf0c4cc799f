/*
 * Renders the items for acting on one session: renaming, status, flag, unread mark, opening it
 * elsewhere, archiving and deleting. The items hold no state: what they show comes from the
 * session passed in, and a click hands the request to a callback, to navigation or to the desktop
 * API. Flagging and archiving each use one item whose icon, text and action switch together on the
 * session's current state. The status submenu appears only if the shell supplies statuses to
 * choose from.
 */
import type { StatusConfig } from '@velto/shared/statuses/types';
import {
  DropdownMenuRadioGroup,
  DropdownMenuSub,
  StyledDropdownMenuItem,
  StyledDropdownMenuRadioItem,
  StyledDropdownMenuSeparator,
  StyledDropdownMenuSubContent,
  StyledDropdownMenuSubTrigger,
} from '@velto/ui';
import {
  AppWindow,
  Archive,
  ArchiveRestore,
  CircleDot,
  Columns2,
  Flag,
  FlagOff,
  FolderOpen,
  MailOpen,
  Pencil,
  Trash2,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { routes } from '../../../../shared/routes.ts';
import type { SessionMeta } from '../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { StatusGlyph } from '../../entities/statuses/StatusGlyph.tsx';

/** Built-in statuses are translated; one of the user's own keeps its name. */
export function useStatusLabel(): (status: StatusConfig) => string {
  const { t } = useTranslation();
  return ({ id, label }) => t(`status.${id}`, { defaultValue: label });
}

function StatusItems({ session }: { session: SessionMeta }) {
  const { sessionStatuses, onSessionStatusChange } = useAppShellContext();
  const labelOf = useStatusLabel();
  return (
    <DropdownMenuRadioGroup
      value={session.sessionStatus || 'todo'}
      onValueChange={(value) => onSessionStatusChange(session.id, value as string)}
    >
      {sessionStatuses.map((status) => (
        <StyledDropdownMenuRadioItem
          key={status.id}
          value={status.id}
          icon={<StatusGlyph statusId={status.id} status={status} />}
        >
          {labelOf(status)}
        </StyledDropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  );
}

interface SessionMenuProps {
  session: SessionMeta;
  /**
   * Gets the whole session, since the caller carries out the renaming and this menu only passes
   * the request on.
   */
  onRename: (session: SessionMeta) => void;
}

/** The items of a session's menu; it opens as a right-click menu and from a button. */
export function SessionMenu({ session, onRename }: SessionMenuProps) {
  const { t } = useTranslation();
  const shell = useAppShellContext();
  const { navigate } = useNavigation();
  const { id } = session;
  // For requests whose result isn't awaited here: a rejection goes to reportError and so doesn't
  // end as an unhandled one.
  const ask = (request: Promise<unknown>) => void request.catch(reportError);
  return (
    <>
      <StyledDropdownMenuItem onClick={() => onRename(session)}>
        <Pencil />
        {t('common.rename')}
      </StyledDropdownMenuItem>
      {shell.sessionStatuses.length > 0 && (
        <DropdownMenuSub>
          <StyledDropdownMenuSubTrigger>
            <CircleDot />
            {t('sessionMenu.status')}
          </StyledDropdownMenuSubTrigger>
          <StyledDropdownMenuSubContent minWidth="min-w-44">
            <StatusItems session={session} />
          </StyledDropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      <StyledDropdownMenuItem onClick={() => (session.isFlagged ? shell.onUnflagSession(id) : shell.onFlagSession(id))}>
        {session.isFlagged ? <FlagOff /> : <Flag />}
        {t(session.isFlagged ? 'sessionMenu.unflag' : 'sessionMenu.flag')}
      </StyledDropdownMenuItem>
      {!session.hasUnread && (
        <StyledDropdownMenuItem onClick={() => shell.onMarkSessionUnread(id)}>
          <MailOpen />
          {t('sessionMenu.markUnread')}
        </StyledDropdownMenuItem>
      )}
      <StyledDropdownMenuSeparator />
      <StyledDropdownMenuItem onClick={() => navigate(routes.view.allSessions(id), { newPanel: true })}>
        <Columns2 />
        {t('sessionMenu.openInNewPanel')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuItem onClick={() => ask(desktopApi().openSessionInNewWindow(shell.activeWorkspaceId, id))}>
        <AppWindow />
        {t('sessionMenu.openInNewWindow')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuItem onClick={() => ask(desktopApi().sessionCommand(id, { type: 'showInFinder' }))}>
        <FolderOpen />
        {t('sessionMenu.showFolder')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuSeparator />
      <StyledDropdownMenuItem
        onClick={() => (session.isArchived ? shell.onUnarchiveSession(id) : shell.onArchiveSession(id))}
      >
        {session.isArchived ? <ArchiveRestore /> : <Archive />}
        {t(session.isArchived ? 'sessionMenu.unarchive' : 'sessionMenu.archive')}
      </StyledDropdownMenuItem>
      <StyledDropdownMenuItem variant="destructive" onClick={() => ask(shell.onDeleteSession(id))}>
        <Trash2 />
        {t('common.delete')}
      </StyledDropdownMenuItem>
    </>
  );
}
