import { useRef, useState, type KeyboardEvent, type MouseEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { isLetter } from '../../lib/focus/aim.ts';
import { Button } from './button.tsx';
import { confirmSlot } from './confirm.ts';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from './dialog.tsx';

/**
 * Another program's question comes up under the hands of those who still write there. In a form, a Tab would lead them
 * to the yes, and Enter would give it. So no button has the focus at first, and after a letter none takes keys.
 */
function useWritersGuard(request: object | null) {
  const title = useRef<HTMLDivElement>(null);
  const [writtenInto, setWrittenInto] = useState<object | null>(null);
  return {
    title,
    noteKey: (event: KeyboardEvent) => isLetter(event) && setWrittenInto(request),
    takeClick: (event: MouseEvent) => event.detail === 0 && request === writtenInto && event.stopPropagation(),
  };
}

/** Mounted once, near the root. */
export function ConfirmDialogHost() {
  const { t } = useTranslation();
  const request = confirmSlot.useRequest();
  const isUnexpected = request?.isUnexpected;
  const guard = useWritersGuard(request);
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && confirmSlot.settle(false)}>
      {request && (
        <DialogContent
          showCloseButton={false}
          className="max-w-[400px]"
          {...(isUnexpected && { initialFocus: guard.title, onKeyDown: guard.noteKey })}
        >
          <DialogHeader
            ref={guard.title}
            tabIndex={-1}
            className="pr-0 outline-none"
            title={request.title}
            description={request.description}
          />
          <DialogFooter className={isUnexpected ? 'no-hasty-clicks' : undefined} onClickCapture={guard.takeClick}>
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
