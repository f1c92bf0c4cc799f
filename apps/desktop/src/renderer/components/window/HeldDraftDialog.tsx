/*
 * Shows a text in a dialog where it can still be edited, then copied or discarded. Other code asks
 * through `heldDraftSlot`; the host draws the form while the slot holds a request, and copying,
 * discarding and dismissing all end in `close`, which settles the slot.
 */
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../ui/dialog.tsx';
import { createPromptSlot } from '../ui/prompt-slot.ts';
import { Textarea } from '../ui/textarea.tsx';
import { showFailure } from './show-failure.ts';

interface HeldDraft {
  title: string;
  reason: string;
  text: string;
}

export const heldDraftSlot = createPromptSlot<HeldDraft, void>(undefined);

const close = () => heldDraftSlot.settle();

function HeldDraftForm({ title, reason, text }: HeldDraft) {
  const { t } = useTranslation();
  // Only the first `text` counts: a later change of the prop doesn't reach the field.
  const [written, setWritten] = useState(text);
  const copy = (event: FormEvent) => {
    event.preventDefault();
    // Closes only once the clipboard has taken the text. A refused write shows the failure and
    // leaves the dialog open, so that the words are still there to copy by hand.
    navigator.clipboard.writeText(written).then(close, showFailure);
  };
  return (
    <DialogContent showCloseButton={false} initialFocus={false} className="max-w-[520px]">
      <form data-typed="" className="contents" onSubmit={copy}>
        <DialogHeader className="pr-0">
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{reason}</DialogDescription>
        </DialogHeader>
        <Textarea
          autoFocus
          aria-label={reason}
          className="max-h-[40vh]"
          value={written}
          onChange={({ target }) => setWritten(target.value)}
        />
        <DialogFooter>
          <Button type="button" variant="outline" onClick={close}>
            {t('editor.discard')}
          </Button>
          <Button type="submit">{t('common.copy')}</Button>
        </DialogFooter>
      </form>
    </DialogContent>
  );
}

/** Takes over the words of somebody whose chat is deleted under their fingers: the next chat must not get the rest. */
export function HeldDraftDialogHost() {
  const draft = heldDraftSlot.useRequest();
  return (
    <Dialog open={draft !== null} onOpenChange={(open) => !open && close()}>
      {draft && <HeldDraftForm {...draft} />}
    </Dialog>
  );
}
