import { useAtomValue, useSetAtom } from 'jotai';
import { memo, Suspense, useEffect } from 'react';
import { hasFilesMediaOverlayAtom } from '../../../atoms/files-media.ts';
import { SHELL_DIALOGS, type ShellDialogRow } from './dialog-table.ts';

function RequestedDialog({ request, Dialog }: ShellDialogRow) {
  const value = useAtomValue(request);
  const isRequested = Array.isArray(value) ? value.length > 0 : Boolean(value);
  return <Suspense>{isRequested && <Dialog />}</Suspense>;
}

/** The dialogs that belong to no screen. Each is loaded when it is first asked for. */
export const ShellDialogs = memo(function ShellDialogs() {
  const setHasFilesOverlay = useSetAtom(hasFilesMediaOverlayAtom);
  useEffect(() => {
    setHasFilesOverlay(true);
    return () => setHasFilesOverlay(false);
  }, [setHasFilesOverlay]);
  return SHELL_DIALOGS.map((row, index) => <RequestedDialog key={index} {...row} />);
});
