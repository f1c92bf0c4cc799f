/*
 * Shows the shortcuts reference in a dialog, with its open state either passed in as props or
 * taken from a shared atom by the host.
 */
import { useAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import { shortcutsDialogOpenAtom } from '../atoms/shell.ts';
import { ShortcutsReference } from '../pages/settings/ShortcutsReference.tsx';
import { Dialog, DialogContent, DialogHeader } from './ui/dialog.tsx';

interface KeyboardShortcutsDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function KeyboardShortcutsDialog({ open, onOpenChange }: KeyboardShortcutsDialogProps) {
  const { t } = useTranslation();
  // The inner div scrolls while the header stays in place. Its tabIndex lets it take focus, so
  // that the keyboard can scroll it too.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-h-[80%] max-w-[500px] gap-0 p-0">
        <DialogHeader className="px-5 pt-4 pb-3" title={t('shortcuts.title')} />
        <div tabIndex={0} className="min-h-0 overflow-y-auto px-5 pt-1 pb-5 outline-none">
          <ShortcutsReference />
        </div>
      </DialogContent>
    </Dialog>
  );
}

/**
 * Needs no props: whatever sets the atom opens the dialog, and closing writes back to the same
 * atom.
 */
export function ShortcutsHost() {
  const [open, setOpen] = useAtom(shortcutsDialogOpenAtom);
  return <KeyboardShortcutsDialog open={open} onOpenChange={setOpen} />;
}
