/*
 * Shows the window's active workspace as a button and opens the list of workspaces from it. The
 * unread flags and the connection problem are gathered here, while the list is still closed,
 * because the button needs them too; the same facts object is then handed to the list. One open
 * state serves both the drawer and the menu, and a finished choice closes either through onDone.
 */
import { cn, Drawer, DrawerContent, DrawerHeader, DrawerTitle, DrawerTrigger, PopupMenu } from '@velto/ui';
import { ChevronsUpDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import {
  useTransportConnectionState,
  getLinkProblemKey,
} from '../../../hooks/desktop/use-transport-connection-state.ts';
import { RemoteMark, UnreadDot, WorkspacePicture } from '../../entities/avatars/WorkspaceMarks.tsx';
import { useUnreadWorkspaces } from './use-workspace-choices.ts';
import { WorkspaceDrawerRows, WorkspaceMenuItems } from './WorkspaceLists.tsx';

/** Names the window's workspace and leads to the others: in a menu, or in a narrow window in a drawer. */
export function WorkspaceSwitcher({ variant }: { variant: 'sidebar' | 'rail' | 'topbar' | 'compact' }) {
  const { t } = useTranslation();
  const { workspaces } = useAppShellContext();
  const active = useActiveWorkspace();
  const [isOpen, setOpen] = useState(false);
  // The problem key describes this window's own connection, so it holds for the active workspace
  // alone. The others are tested separately by useWorkspaceChoices.
  const facts = { unread: useUnreadWorkspaces(), activeProblemKey: getLinkProblemKey(useTransportConnectionState()) };
  // The active workspace's own unread items don't count. With a active and b beside it, { a: true
  // } gives no dot and { b: true } gives one. Without an active workspace there is no dot at all.
  const hasUnreadElsewhere = active !== null && workspaces.some(({ id }) => id !== active.id && facts.unread[id]);
  // With no active workspace the button falls back to a general label, so it still has a name on
  // screen and for screen readers.
  const name = active?.name ?? t('sidebar.workspaceSettings');
  const close = () => setOpen(false);

  // One trigger for both containers. The rail variant leaves out the name, remote mark and
  // chevrons, but keeps the picture and the unread dot; its aria-label still holds the name.
  const trigger = (
    <button
      type="button"
      aria-label={`${t('workspace.switch')}: ${name}`}
      className={cn(
        'hover:bg-fill-2 flex h-9 max-w-full min-w-0 shrink-0 items-center rounded-md px-2 text-left -outline-offset-2',
        variant === 'rail' ? 'gap-0.5' : 'gap-2',
      )}
    >
      <WorkspacePicture workspace={active} />
      {variant !== 'rail' && (
        <>
          <span className="min-w-0 flex-1 truncate font-semibold">{name}</span>
          {active?.remoteServer && <RemoteMark problemKey={facts.activeProblemKey} />}
          <ChevronsUpDown className="text-ghost size-3.5 shrink-0" />
        </>
      )}
      {hasUnreadElsewhere && <UnreadDot />}
    </button>
  );
  if (variant === 'compact') {
    return (
      <Drawer open={isOpen} onOpenChange={setOpen}>
        <DrawerTrigger>{trigger}</DrawerTrigger>
        <DrawerContent>
          <DrawerHeader>
            <DrawerTitle>{t('workspace.switch')}</DrawerTitle>
          </DrawerHeader>
          <WorkspaceDrawerRows facts={facts} onDone={close} />
        </DrawerContent>
      </Drawer>
    );
  }
  return (
    <PopupMenu open={isOpen} onOpenChange={setOpen} trigger={trigger} minWidth="min-w-64">
      <WorkspaceMenuItems facts={facts} onDone={close} />
    </PopupMenu>
  );
}
