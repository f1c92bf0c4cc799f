/*
 * Shows a modal form whose submission is a promise. Sending marks the dialog busy, which locks
 * both buttons and ignores requests to close until the promise settles. The dialog is open for as
 * long as it is mounted, and success does not close it here: the caller has to stop drawing it.
 */
import { cn, Spinner } from '@velto/ui';
import { useState, type FormEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';

interface FormDialogProps {
  title: string;
  description?: string;
  submitLabel: string;
  /**
   * Disables the submit button and is checked again in `submit`, so the form cannot be sent by
   * another way either.
   */
  canSubmit: boolean;
  /** Reports its own failure. Until it settles the dialog is neither closed nor sent again. */
  onSubmit: () => Promise<unknown>;
  onClose: () => void;
  className?: string;
  children: ReactNode;
}

/** Fields that scroll between a title and the buttons. */
export function FormDialog({
  title,
  description,
  submitLabel,
  canSubmit,
  onSubmit,
  onClose,
  className,
  children,
}: FormDialogProps) {
  const { t } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  const submit = (event: FormEvent) => {
    // The browser would otherwise send the form itself and load a new page.
    event.preventDefault();
    if (!canSubmit || isBusy) return;
    setBusy(true);
    // Runs after success and failure alike, so a failed attempt can be repeated with the fields as
    // they are. It does not catch a rejection, which is why `onSubmit` has to deal with its own.
    void onSubmit().finally(() => setBusy(false));
  };
  // `open` is constant, so a request to close only calls `onClose`, and while busy not even that.
  return (
    <Dialog open onOpenChange={() => isBusy || onClose()}>
      <DialogContent className={cn('max-w-[520px]', className)}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription className="whitespace-pre-line">{description}</DialogDescription>}
        </DialogHeader>
        <form noValidate className="flex min-h-0 flex-col gap-3" onSubmit={submit}>
          <div className="-mx-5 flex min-h-0 flex-col gap-4 overflow-y-auto px-5 py-1 *:shrink-0">{children}</div>
          <DialogFooter>
            <Button type="button" variant="outline" disabled={isBusy} onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!canSubmit || isBusy}>
              {isBusy && <Spinner />}
              {submitLabel}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
