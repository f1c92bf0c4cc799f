import { escapeHidden } from '@velto/ui';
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

/**
 * It may name what a model or another program named, and a direction mark would turn the question around. Numbers are
 * written with blanks that don't break.
 */
const reveal = (part: ReactNode): ReactNode =>
  typeof part === 'string' ? part.replaceAll(/[^\u00A0\u202F]+/g, escapeHidden) : part;

/** Mounted once, near the root. */
export function ConfirmDialogHost() {
  const { t } = useTranslation();
  const request = useRequest();
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && settle(false)}>
      {request && (
        <DialogContent showCloseButton={false} className="max-w-[400px]">
          <DialogHeader className="pr-0">
            <DialogTitle className="wrap-anywhere">{reveal(request.title)}</DialogTitle>
            {request.description && <DialogDescription>{reveal(request.description)}</DialogDescription>}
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
