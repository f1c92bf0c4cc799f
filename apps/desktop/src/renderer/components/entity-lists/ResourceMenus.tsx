/*
 * Composes the menus of skills and sources from common entries. `SkillMenu` and `SourceMenu` start
 * with renaming, put the entries of `PlaceEntries` in the middle and end with deletion. The work
 * itself is left to the callbacks of the host, and optional ones are handed to `MenuEntry` as they
 * come, undefined included.
 */
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { AppWindow, FolderOpen, LogIn, Pencil, Send, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { getFileManagerName } from '../../lib/platform.ts';
import { MenuEntry } from '../ui/menu-entry.tsx';

interface ResourceMenuProps {
  onRename?: () => void;
  onOpenInNewWindow?: () => void;
  onShowInFinder: () => void;
  /**
   * Counts as true when left out; false disables the entry but keeps it in the menu.
   */
  canShowInFinder?: boolean;
  onSendToWorkspace?: () => void;
  onDelete: () => void;
}

/**
 * Ends with a separator of its own, so whatever a menu puts after it, here the delete entry, is
 * set apart.
 */
function PlaceEntries({
  onOpenInNewWindow,
  onShowInFinder,
  canShowInFinder = true,
  onSendToWorkspace,
}: ResourceMenuProps) {
  const { t } = useTranslation();
  // The label names the file manager of the platform the app runs on.
  const showLabel = t('sessionMenu.showInFileManager', { fileManager: getFileManagerName(t) });
  return (
    <>
      <MenuEntry icon={AppWindow} label={t('sidebarMenu.openInNewWindow')} onClick={onOpenInNewWindow} />
      <MenuEntry icon={FolderOpen} label={showLabel} disabled={!canShowInFinder} onClick={onShowInFinder} />
      <MenuEntry icon={Send} label={t('sessionMenu.sendToWorkspace')} onClick={onSendToWorkspace} />
      <StyledDropdownMenuSeparator />
    </>
  );
}

/** Skills of the user's own folder and of a project are shown, but only the workspace's can be changed. */
export const READ_ONLY_SKILL = { onRename: undefined, onSendToWorkspace: undefined, canDelete: false };

/** For a skill's row and for the title of its page. */
export function SkillMenu({ canDelete = true, ...props }: ResourceMenuProps & { canDelete?: boolean }) {
  const { t } = useTranslation();
  // When deletion isn't possible the entry stays, disabled, and its label gives the reason instead
  // of the action.
  const deleteLabel = t(canDelete ? 'skillsList.deleteSkill' : 'skillsList.managedByProject');
  return (
    <>
      <MenuEntry icon={Pencil} label={t('common.rename')} onClick={props.onRename} />
      <PlaceEntries {...props} />
      <MenuEntry
        icon={Trash2}
        label={deleteLabel}
        variant="destructive"
        disabled={!canDelete}
        onClick={props.onDelete}
      />
    </>
  );
}

/** For a source's row and for the title of its page. Only a browser connector has `onSignIn`. */
export function SourceMenu({
  onSignIn,
  signedIn,
  ...props
}: ResourceMenuProps & { onSignIn?: () => void; signedIn?: boolean }) {
  // `signedIn` changes only the wording: the same `onSignIn` runs for signing in and for checking.
  const { t } = useTranslation();
  return (
    <>
      <MenuEntry icon={Pencil} label={t('common.rename')} onClick={props.onRename} />
      <MenuEntry icon={LogIn} label={t(signedIn ? 'sources.checkSignIn' : 'sources.signIn')} onClick={onSignIn} />
      <PlaceEntries {...props} />
      <MenuEntry icon={Trash2} label={t('sidebarMenu.deleteSource')} variant="destructive" onClick={props.onDelete} />
    </>
  );
}
