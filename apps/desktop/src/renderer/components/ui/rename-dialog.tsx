/*
 * Asks for a name in a dialog with cancel and confirm buttons. The open state, the text and the
 * busy state all belong to the caller; the dialog only reports typing, closing and submitting.
 * Submitting doesn't close it, so the caller has to set it closed once the name is stored.
 */
import { Spinner } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { selectText } from '../../lib/focus/field-focus.ts';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from './dialog.tsx';
import { Input } from './input.tsx';

interface RenameDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: string;
  value: string;
  /**
   * Gets the text as typed: trimming serves only the check for a blank name, so spaces around it
   * reach the caller.
   */
  onValueChange: (value: string) => void;
  onSubmit: () => void;
  placeholder?: string;
  confirmLabel?: string;
  /** A blank name is one too. */
  isOptional?: boolean;
  /** While the caller stores the name. */
  busy?: boolean;
  /** Further fields, below the name. */
  children?: React.ReactNode;
}

export function RenameDialog(props: RenameDialogProps) {
  const { open, onOpenChange, title, value, onValueChange, onSubmit, placeholder, confirmLabel, isOptional, busy } =
    props;
  const { t } = useTranslation();
  // Three spaces count as blank and block the submit, unless the name is optional. Busy blocks it
  // in either case, so one name isn't stored twice.
  const canSubmit = (isOptional || value.trim() !== '') && !busy;
  const submit = (event: React.FormEvent) => {
    // Keeps the browser from sending the form and loading a page.
    event.preventDefault();
    if (canSubmit) onSubmit();
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent initialFocus={false} className="max-w-[400px]">
        <form onSubmit={submit} className="contents">
          <DialogHeader title={title} />
          <Input
            autoFocus
            ref={selectText}
            aria-label={title}
            value={value}
            placeholder={placeholder ?? t('common.enterName')}
            // Who types on after Enter would open it again while it fades.
            onChange={(event) => open && !busy && onValueChange(event.target.value)}
          />
          {props.children}
          <DialogFooter>
            <Button type="button" variant="outline" disabled={busy} onClick={() => onOpenChange(false)}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!canSubmit}>
              {busy && <Spinner />}
              {confirmLabel ?? t('common.save')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
