import { useAtomValue } from 'jotai';
import { memo, Suspense } from 'react';
import { SHELL_DIALOGS, type ShellDialogRow } from './dialog-table.ts';

function RequestedDialog({ request, Dialog }: ShellDialogRow) {
  const value = useAtomValue(request);
  const isRequested = Array.isArray(value) ? value.length > 0 : Boolean(value);
  return <Suspense>{isRequested && <Dialog />}</Suspense>;
}

/** The dialogs that belong to no screen. Each is loaded when it is first asked for. */
export const ShellDialogs = memo(function ShellDialogs() {
  return SHELL_DIALOGS.map((row, index) => <RequestedDialog key={index} {...row} />);
});
