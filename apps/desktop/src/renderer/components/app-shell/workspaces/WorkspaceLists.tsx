/*
 * Shows the workspaces in two forms, as items of a dropdown and as larger rows of a drawer. Both
 * get their choices and the way to add one from useWorkspaceChoices, and share the label and the
 * side buttons. A choice brings its own open and, where removal is possible, remove, so the lists
 * decide merely when to call them. The caller passes onDone, which the drawer rows and the side
 * buttons call before they act.
 */
import { cn, IconButton, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { useSetAtom, useStore } from 'jotai';
import { AppWindow, Check, FolderPlus, Settings, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useActionRegistry } from '../../../actions/registry.tsx';
import { airOpenAtom, airSettingsAtom } from '../../../atoms/air.ts';
import { settingsScopeAtom } from '../../../atoms/shell.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { RemoteMark, UnreadDot, WorkspacePicture } from '../../entities/avatars/WorkspaceMarks.tsx';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { useWorkspaceChoices, type SwitcherFacts, type WorkspaceChoice } from './use-workspace-choices.ts';

/**
 * A problem dims the whole label. With showsAddress, a remote workspace has a second line: its
 * URL, or the word for disconnected when there is a problem. A local workspace has neither that
 * line nor the remote mark.
 */
function WorkspaceLabel({ choice, showsAddress }: { choice: WorkspaceChoice; showsAddress?: boolean }) {
  const { t } = useTranslation();
  const { workspace, problemKey, hasUnread, isActive } = choice;
  const { name, remoteServer } = workspace;
  return (
    <span className={cn('flex min-w-0 flex-1 items-center gap-2.5', problemKey && 'opacity-60')}>
      <WorkspacePicture workspace={workspace} isLarge={showsAddress} />
      <span className="flex min-w-0 flex-col">
        <span className="truncate">{name}</span>
        {showsAddress && remoteServer && (
          <span className="text-faint truncate text-sm">{problemKey ? t('toast.disconnected') : remoteServer.url}</span>
        )}
      </span>
      {remoteServer && <RemoteMark problemKey={problemKey} />}
      {hasUnread && <UnreadDot />}
      {isActive && <Check className="ml-auto size-4 shrink-0" />}
    </span>
  );
}

/** Pressing one never chooses the row. */
function WorkspaceButtons({ choice, onDone }: { choice: WorkspaceChoice; onDone: () => void }) {
  const { t } = useTranslation();
  // The active workspace gets no buttons at all, not even when its choice has a remove.
  if (choice.isActive) return null;
  // Wraps an act for a button that can lie inside a menu item. Without stopPropagation the click
  // would go on to the item and open the workspace as well, so a press on the bin would also
  // switch to what is being removed.
  const press = (act: () => void) => (event: React.MouseEvent) => {
    event.stopPropagation();
    onDone();
    act();
  };
  return (
    <>
      {choice.remove && (
        <IconButton icon={<Trash2 />} label={t('workspace.removeWorkspace')} onClick={press(choice.remove)} />
      )}
      {!choice.problemKey && (
        <IconButton
          icon={<AppWindow />}
          label={t('sidebarMenu.openInNewWindow')}
          onClick={press(() => choice.open(true))}
        />
      )}
    </>
  );
}

interface ListProps {
  facts: SwitcherFacts;
  onDone: () => void;
}

export function WorkspaceMenuItems({ facts, onDone }: ListProps) {
  const { t } = useTranslation();
  const registry = useActionRegistry();
  const setScope = useSetAtom(settingsScopeAtom);
  const { choices, add } = useWorkspaceChoices(facts);
  const store = useStore();
  // The scope is set before either way is taken. With the canvas open, the settings are shown
  // through its atom and the function ends there; otherwise the window navigates to the settings
  // page.
  const openSettings = () => {
    setScope('workspace');
    if (store.get(airOpenAtom)) return store.set(airSettingsAtom, 'workspace');
    navigate(routes.view.settings('workspace'));
  };
  // A click with Meta or Ctrl held calls open(true), just as the window button in the row does,
  // and a plain click calls open(false). The Delete key removes the highlighted workspace without
  // the button, and does nothing where the choice has no remove. These items don't call onDone
  // themselves.
  return (
    <>
      {choices.map((choice) => (
        <StyledDropdownMenuItem
          key={choice.workspace.id}
          label={choice.workspace.name}
          aria-current={choice.isActive || undefined}
          className="group h-9 py-0"
          onClick={(event) => choice.open(event.metaKey || event.ctrlKey)}
          onKeyDown={({ key }) => key === 'Delete' && choice.remove?.()}
        >
          <WorkspaceLabel choice={choice} />
          <span data-touch-reveal className="-mr-1 flex opacity-0 group-data-highlighted:opacity-100 empty:hidden">
            <WorkspaceButtons choice={choice} onDone={onDone} />
          </span>
        </StyledDropdownMenuItem>
      ))}
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={FolderPlus} label={t('workspace.addWorkspace')} onClick={add} />
      <MenuEntry icon={Settings} label={t('sidebar.settings')} onClick={openSettings} />
      <MenuEntry icon={AppWindow} label={t('menu.newWindow')} onClick={() => registry.execute('app.newWindow')} />
    </>
  );
}

/**
 * Shared by the workspace rows and the one that adds a workspace, so that they keep the same
 * height and padding.
 */
const ROW = 'active:bg-fill-2 text-md flex min-h-13 min-w-0 flex-1 items-center gap-2.5 rounded-lg px-3 text-left';

export function WorkspaceDrawerRows({ facts, onDone }: ListProps) {
  const { t } = useTranslation();
  const { choices, add } = useWorkspaceChoices(facts);
  // Calls onDone first, so the drawer is told to close before a workspace is opened or added. The
  // side buttons don't go through here, as press already does the same for them.
  const closingFirst = (act: () => void) => () => {
    onDone();
    act();
  };
  // The side buttons stand beside the row's button, not within it, since a button must not contain
  // another. The tint of the active row therefore lies on the div around both. There is no
  // modifier key here: a new window is reached through the side button.
  return (
    <div className="flex max-h-[60vh] flex-col overflow-y-auto px-2 pb-3">
      {choices.map((choice) => (
        <div key={choice.workspace.id} className={cn('flex items-center rounded-lg', choice.isActive && 'bg-fill-2')}>
          <button
            type="button"
            aria-current={choice.isActive || undefined}
            className={ROW}
            onClick={closingFirst(() => choice.open(false))}
          >
            <WorkspaceLabel choice={choice} showsAddress />
          </button>
          <WorkspaceButtons choice={choice} onDone={onDone} />
        </div>
      ))}
      <button type="button" className={ROW} onClick={closingFirst(add)}>
        <FolderPlus className="text-muted mx-1 size-5" />
        {t('workspace.addWorkspace')}
      </button>
    </div>
  );
}
