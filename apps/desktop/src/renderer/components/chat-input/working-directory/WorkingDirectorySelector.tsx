/*
 * Shows the choice of a working folder in two shapes, a popover and a drawer, both built from one
 * hook. The hook holds the open state and makes the trigger, the list and the server's directory
 * browser; the two components only place them. A choice runs from the list through
 * `useWorkingDirectory` to the caller's `onWorkingDirectoryChange`. The browser is rendered beside
 * the popover or drawer and not in it, because the list closes before a directory is picked.
 */
import type { Align, Side, TriggerElement } from '@velto/ui';
import { Folder } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ServerDirectoryBrowser } from '../../server-directory/ServerDirectoryBrowser.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { FreeFormInputContextBadge } from '../toolbar/ContextBadge.tsx';
import { PickerDrawer } from '../toolbar/PickerDrawer.tsx';
import { FolderChoices } from './FolderChoices.tsx';
import { useWorkingDirectory, type WorkingDirectoryInput } from './use-working-directory.ts';
import { formatPathForDisplay } from './working-directory.ts';

/**
 * What a custom trigger can draw from. `folderName` can be missing although `hasFolder` is true,
 * as it is for `/`.
 */
export interface WorkingDirectoryTriggerState {
  open: boolean;
  hasFolder: boolean;
  folderName?: string;
  workingDirectory?: string;
  homeDir: string;
  gitBranch: string | null;
}

export interface WorkingDirectorySelectorProps extends WorkingDirectoryInput {
  /**
   * Expands the built-in badge. A custom trigger is not told of it.
   */
  isEmptySession?: boolean;
  /** In place of the composer's badge. */
  renderTrigger?: (state: WorkingDirectoryTriggerState) => TriggerElement;
  /**
   * This and the next two place the popover; the drawer does not read them.
   */
  side?: Side;
  align?: Align;
  sideOffset?: number;
}

/** What the popover and the drawer have in common. */
function useSelectorParts(props: WorkingDirectorySelectorProps, inDrawer: boolean) {
  const { t } = useTranslation();
  const { workingDirectory, renderTrigger } = props;
  const [open, setOpen] = useState(false);
  const state = useWorkingDirectory(props);
  const { hasFolder, folderName, homeDir, gitBranch, picker } = state;
  const title = t('chat.workingDirectory');
  const label = folderName ?? t('chat.workInFolder');
  // Without a branch the second part is null and is filtered out before the join, so the tooltip
  // ends after the path and has no dangling dot.
  const place = [
    `${title} ${formatPathForDisplay(workingDirectory, homeDir)}`,
    gitBranch && t('chat.onBranch', { branch: gitBranch }),
  ];
  // The badge is the fallback, both without `renderTrigger` and when it returns nothing.
  const trigger = renderTrigger?.({ open, hasFolder, folderName, workingDirectory, homeDir, gitBranch }) ?? (
    <FreeFormInputContextBadge
      icon={<Folder strokeWidth={1.75} />}
      label={label}
      aria-label={`${title}: ${label}`}
      tooltip={hasFolder ? place.filter(Boolean).join(' · ') : t('chat.chooseWorkingDirectory')}
      isExpanded={props.isEmptySession}
      hasSelection={hasFolder}
      isOpen={open}
      showChevron
    />
  );
  // The recent folders are read from storage when the hook mounts, and another composer may have
  // added to them since. Opening reads them again; closing has no need to.
  const onOpenChange = (next: boolean) => {
    if (next) state.reload();
    setOpen(next);
  };
  const choices = (
    <FolderChoices
      state={state}
      workingDirectory={workingDirectory}
      inDrawer={inDrawer}
      onClose={() => setOpen(false)}
    />
  );
  // Starts at the chosen folder. The session's own folder does not count as chosen, so
  // `initialPath` is then undefined.
  const browser = (
    <ServerDirectoryBrowser
      open={picker.showServerBrowser}
      mode={picker.serverBrowserMode}
      initialPath={hasFolder ? workingDirectory : undefined}
      onSelect={picker.confirmServerBrowser}
      onCancel={picker.cancelServerBrowser}
    />
  );
  return { open, onOpenChange, title, trigger, choices, browser };
}

/** Chooses the folder that the agent works in. */
export function WorkingDirectorySelector(props: WorkingDirectorySelectorProps) {
  const { side = 'top', align = 'start', sideOffset = 8 } = props;
  const { open, onOpenChange, title, trigger, choices, browser } = useSelectorParts(props, false);
  return (
    <>
      <Popover open={open} onOpenChange={onOpenChange}>
        <PopoverTrigger>{trigger}</PopoverTrigger>
        <PopoverContent
          aria-label={title}
          side={side}
          align={align}
          sideOffset={sideOffset}
          className="w-auto max-w-100 min-w-50 p-1"
        >
          {choices}
        </PopoverContent>
      </Popover>
      {browser}
    </>
  );
}

export function CompactWorkingDirectorySelector(props: WorkingDirectorySelectorProps) {
  // What remains after taking out these two is `open`, `onOpenChange`, `title` and `trigger`, the
  // props of `PickerDrawer` apart from its children. A new field in the hook's result would be
  // passed to the drawer as well.
  const { choices, browser, ...drawer } = useSelectorParts(props, true);
  return (
    <>
      <PickerDrawer {...drawer}>{choices}</PickerDrawer>
      {browser}
    </>
  );
}
