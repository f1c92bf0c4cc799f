import { useAtom } from 'jotai';
import { connectionDialogOpenAtom, shortcutsDialogOpenAtom } from '../../../atoms/shell.ts';
import { KeyboardShortcutsDialog } from '../../KeyboardShortcutsDialog.tsx';
import { ConnectionDialog } from '../../onboarding/ConnectionDialog.tsx';

export function ShortcutsHost() {
  const [open, setOpen] = useAtom(shortcutsDialogOpenAtom);
  return <KeyboardShortcutsDialog open={open} onOpenChange={setOpen} />;
}

export function ConnectionHost() {
  const [open, setOpen] = useAtom(connectionDialogOpenAtom);
  return <ConnectionDialog open={open} onOpenChange={setOpen} />;
}
