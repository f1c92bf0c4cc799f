import { useSyncExternalStore, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';

export interface ConfirmOptions {
  title: string;
  description?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  destructive?: boolean;
}

interface PendingRequest extends ConfirmOptions {
  resolve: (isConfirmed: boolean) => void;
}

let pending: PendingRequest | null = null;
const listeners = new Set<() => void>();

const notify = () => {
  for (const listener of listeners) listener();
};
const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => void listeners.delete(listener);
};
const getSnapshot = () => pending;

function settle(isConfirmed: boolean): void {
  const request = pending;
  pending = null;
  notify();
  request?.resolve(isConfirmed);
}

/** The window's one way to ask yes or no; any code may call it. A newer question cancels an open one. */
export function confirm(options: ConfirmOptions): Promise<boolean> {
  pending?.resolve(false);
  return new Promise((resolve) => {
    pending = { ...options, resolve };
    notify();
  });
}

/** Mounted once, near the root. */
export function ConfirmDialogHost() {
  const { t } = useTranslation();
  const request = useSyncExternalStore(subscribe, getSnapshot);
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && settle(false)}>
      {request && (
        <DialogContent showCloseButton={false} className="max-w-[400px]">
          <DialogHeader className="pr-0">
            <DialogTitle>{request.title}</DialogTitle>
            {request.description && <DialogDescription>{request.description}</DialogDescription>}
          </DialogHeader>
          <DialogFooter>
            <Button variant="outline" onClick={() => settle(false)}>
              {request.cancelLabel ?? t('common.cancel')}
            </Button>
            <Button variant={request.destructive ? 'destructive' : 'default'} onClick={() => settle(true)}>
              {request.confirmLabel ?? t('common.confirm')}
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog>
  );
}
