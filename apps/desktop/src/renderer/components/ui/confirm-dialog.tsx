import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog.tsx';
import { createPromptSlot } from './prompt-slot.ts';

export interface ConfirmOptions {
  title: string;
  description?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  destructive?: boolean;
}

const { ask, isAsking, settle, useRequest } = createPromptSlot<ConfirmOptions, boolean>(false);

/** The window's one way to ask yes or no; any code may call it. A newer question cancels an open one. */
export const confirm = (options: ConfirmOptions): Promise<boolean> => ask(options);

/** For what another program asks: it could swap the open question just before the click, so it is told no instead. */
export const confirmUnlessAsking = async (options: ConfirmOptions): Promise<boolean> => !isAsking() && ask(options);

/** Mounted once, near the root. */
export function ConfirmDialogHost() {
  const { t } = useTranslation();
  const request = useRequest();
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
