/*
 * Binds the shortcuts dialog's open state to its atom, so that closing it clears the request.
 */
import { useAtom } from 'jotai';
import { shortcutsDialogOpenAtom } from '../../../atoms/shell.ts';
import { KeyboardShortcutsDialog } from '../../KeyboardShortcutsDialog.tsx';

export function ShortcutsHost() {
  const [open, setOpen] = useAtom(shortcutsDialogOpenAtom);
  return <KeyboardShortcutsDialog open={open} onOpenChange={setOpen} />;
}
