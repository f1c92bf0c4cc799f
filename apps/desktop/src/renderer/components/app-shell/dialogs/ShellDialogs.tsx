import { useAtomValue, useSetAtom } from 'jotai';
import { memo, startTransition, Suspense, useEffect, useState } from 'react';
import { hasFilesMediaOverlayAtom } from '../../../atoms/files-media.ts';
import { SHELL_DIALOGS, type ShellDialogRow } from './dialog-table.ts';

function RequestedDialog({ request, Dialog, Preload }: ShellDialogRow) {
  const value = useAtomValue(request);
  const isRequested = Array.isArray(value) ? value.length > 0 : Boolean(value);
  // React keeps a fallback for 300 ms, also an empty one. A transition shows none, and ends when the code has come.
  const [isLoaded, setLoaded] = useState(false);
  useEffect(() => {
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
  const setHasFilesOverlay = useSetAtom(hasFilesMediaOverlayAtom);
  useEffect(() => {
    setHasFilesOverlay(true);
    return () => setHasFilesOverlay(false);
  }, [setHasFilesOverlay]);
  return SHELL_DIALOGS.map((row, index) => <RequestedDialog key={index} {...row} />);
});
