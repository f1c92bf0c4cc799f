import { useTranslation } from 'react-i18next';
import { Button } from './button.tsx';
import { confirmSlot } from './confirm.ts';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';

/** Mounted once, near the root. */
export function ConfirmDialogHost() {
  const { t } = useTranslation();
  const request = confirmSlot.useRequest();
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && confirmSlot.settle(false)}>
      {request && (
        <DialogContent showCloseButton={false} className="max-w-[400px]">
          <DialogHeader className="pr-0">
            <DialogTitle>{request.title}</DialogTitle>
            {request.description && <DialogDescription>{request.description}</DialogDescription>}
          </DialogHeader>
          <DialogFooter className={request.isUnexpected ? 'no-hasty-clicks' : undefined}>
            <Button variant="outline" onClick={() => confirmSlot.settle(false)}>
              {request.cancelLabel ?? t('common.cancel')}
            </Button>
            <Button variant={request.destructive ? 'destructive' : 'default'} onClick={() => confirmSlot.settle(true)}>
              {request.confirmLabel ?? t('common.confirm')}
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog>
  );
}
