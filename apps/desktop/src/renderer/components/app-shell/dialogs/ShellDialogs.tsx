/*
 * Pairs dialogs with the atoms that ask for them in one fixed table, and mounts a small watcher
 * for each row. A watcher draws nothing until its atom holds a value. It then lets React fetch the
 * dialog's code in a transition and shows the dialog. The dialogs take no props: they read the
 * request from the atom and clear it to close, which takes them off the screen again.
 */
import { useAtomValue, useSetAtom, type Atom } from 'jotai';
import { memo, startTransition, Suspense, useEffect, useState, type ComponentType } from 'react';
import { flowAutomationRequestAtom, flowRunRequestAtom } from '../../../atoms/entities/flows.ts';
import { filesMediaOverlayAtom, hasFilesMediaOverlayAtom } from '../../../atoms/files-media.ts';
import { messagingDialogAtom } from '../../../atoms/messaging.ts';
import { addEntityAtom, shareManagerOpenAtom } from '../../../atoms/overlays.ts';
import { sendToWorkspaceAtom } from '../../../atoms/sessions/sessions.ts';
import {
  connectionWizardAtom,
  folderDeletionAtom,
  newLabelAtom,
  projectDeletionAtom,
  projectNamingAtom,
  sendResourceAtom,
  shortcutsDialogOpenAtom,
  workspaceCreationAtom,
} from '../../../atoms/shell.ts';
import { lazyExport } from '../../../lib/loaded-later.ts';
import { WorkspaceFilesPreload } from '../../files/use-workspace-files.ts';

interface ShellDialogRow {
  /** The dialog is mounted while this holds something. It reads the atom itself, and clears it to close. */
  request: Atom<unknown>;
  Dialog: ComponentType;
  /** Mounted at once, to ask for what the dialog will show. */
  Preload?: ComponentType;
}

/**
 * NoInfer leaves the name argument as the only source of Name, so a name that the loaded module
 * doesn't export as a component fails the type check instead of failing when the dialog opens.
 */
function row<Name extends string>(
  request: Atom<unknown>,
  name: Name,
  load: () => Promise<Record<NoInfer<Name>, ComponentType>>,
): ShellDialogRow {
  return { request, Dialog: lazyExport(load, name) };
}

const SHELL_DIALOGS: readonly ShellDialogRow[] = [
  row(shortcutsDialogOpenAtom, 'ShortcutsHost', () => import('../../KeyboardShortcutsDialog.tsx')),
  row(connectionWizardAtom, 'ConnectionWizardDialog', () => import('../../onboarding/ConnectionWizardDialog.tsx')),
  row(
    workspaceCreationAtom,
    'WorkspaceCreationHost',
    () => import('../../workspace-creation/WorkspaceCreationScreen.tsx'),
  ),
  {
    ...row(filesMediaOverlayAtom, 'FilesMediaOverlay', () => import('../../files/browser/FilesMediaOverlay.tsx')),
    Preload: WorkspaceFilesPreload,
  },
  row(addEntityAtom, 'AddEntityPopovers', () => import('./AddEntityPopovers.tsx')),
  row(newLabelAtom, 'NewLabelDialog', () => import('./NewLabelDialog.tsx')),
  row(shareManagerOpenAtom, 'ShareManagerDialog', () => import('./ShareManagerDialog.tsx')),
  row(sendToWorkspaceAtom, 'SendToWorkspaceDialog', () => import('../sending/SendToWorkspaceDialog.tsx')),
  row(sendResourceAtom, 'SendResourceToWorkspaceDialog', () => import('../sending/SendResourceToWorkspaceDialog.tsx')),
  row(projectNamingAtom, 'ProjectNameDialog', () => import('./ProjectNameDialog.tsx')),
  row(projectDeletionAtom, 'ProjectDeletionHost', () => import('./ProjectDeletionHost.tsx')),
  row(flowRunRequestAtom, 'FlowRunDialog', () => import('../../flows/FlowRunDialog.tsx')),
  row(flowAutomationRequestAtom, 'FlowAutomationDialog', () => import('../../automations/FlowAutomationDialog.tsx')),
  row(folderDeletionAtom, 'DeleteFolderDialog', () => import('./DeleteFolderDialog.tsx')),
  row(messagingDialogAtom, 'MessagingDialogHost', () => import('../../messaging/MessagingDialogHost.tsx')),
];

function RequestedDialog({ request, Dialog, Preload }: ShellDialogRow) {
  const value = useAtomValue(request);
  // An empty array is truthy in JavaScript, so lists are judged by length: [] asks for nothing,
  // while a list of one item mounts the dialog.
  const isRequested = Array.isArray(value) ? value.length > 0 : Boolean(value);
  // React keeps a fallback for 300 ms, also an empty one. A transition shows none, and ends when the code has come.
  const [isLoaded, setLoaded] = useState(false);
  useEffect(() => {
    // The flag is never set back. The first request renders without the dialog, then this mounts
    // it; later requests find the flag set and show the dialog in the same render as the request.
    if (isRequested) startTransition(() => setLoaded(true));
  }, [isRequested]);
  return (
    <>
      {isRequested && Preload && <Preload />}
      <Suspense>{isRequested && isLoaded && <Dialog />}</Suspense>
    </>
  );
}

/** The dialogs that belong to no screen. Each is loaded when it is first asked for. */
export const ShellDialogs = memo(function ShellDialogs() {
  // Tells the rest of the app, for as long as this component is mounted, that there is an overlay
  // here to answer filesMediaOverlayAtom. The cleanup takes that back on unmount.
  const setHasFilesOverlay = useSetAtom(hasFilesMediaOverlayAtom);
  useEffect(() => {
    setHasFilesOverlay(true);
    return () => setHasFilesOverlay(false);
  }, [setHasFilesOverlay]);
  // The index will do as a key because the table is a module constant whose rows never move.
  return SHELL_DIALOGS.map((row, index) => <RequestedDialog key={index} {...row} />);
});
