/*
 * Keeps text that could not be saved or whose chat is gone, so that the user can still copy it. A
 * failed save and a finished draft go into an error toast, while a draft still being typed goes
 * through `heldDraftSlot` into a dialog where typing can go on. `HeldDraftDialogHost` has to be
 * mounted for that dialog to appear. The functions that fill the toasts run outside components, so
 * they translate with the `i18n` instance and not with the hook.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { beforeClose } from '../../lib/before-close.ts';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from './dialog.tsx';
import { createPromptSlot } from './prompt-slot.ts';
import { showFailure } from './show-failure.ts';
import { Textarea } from './textarea.tsx';
import { toast } from './toaster.tsx';

interface HeldDraft {
  title: string;
  reason: string;
  text: string;
}

export const heldDraftSlot = createPromptSlot<HeldDraft, void>(undefined);

/**
 * Discarding, a successful copy and the dialog's own request to close all end here.
 */
const close = () => heldDraftSlot.settle();

function HeldDraftForm({ title, reason, text }: HeldDraft) {
  const { t } = useTranslation();
  // The draft only seeds this state; what is typed afterwards lives here alone, and is what gets
  // copied.
  const [written, setWritten] = useState(text);
  const copy = (event: FormEvent) => {
    event.preventDefault();
    // The dialog closes only once the clipboard has the text. If writing fails, the failure is
    // shown and the words stay on the screen.
    navigator.clipboard.writeText(written).then(close, showFailure);
  };
  return (
    <DialogContent showCloseButton={false} initialFocus={false} className="max-w-[520px]">
      <form data-typed="" className="contents" onSubmit={copy}>
        <DialogHeader className="pr-0" title={title} description={reason} />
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
  // Null while no draft is held. The form is then not drawn, so the next draft starts with fresh
  // state.
  const draft = heldDraftSlot.useRequest();
  return (
    <Dialog open={draft !== null} onOpenChange={(open) => !open && close()}>
      {draft && <HeldDraftForm {...draft} />}
    </Dialog>
  );
}

/** A toast that keeps a text whose field is gone, until the user gives it up. */
function hold(title: string, text: string, reason?: string, retry?: () => void): void {
  const copy = () => void navigator.clipboard.writeText(text).catch(showFailure);
  const copyAction = { label: i18n.t('common.copy'), onClick: copy };
  // The text itself stands in the description, a blank line below the reason; without a reason it
  // stands alone. Retry, where there is one, takes the first place and moves copying to the
  // second.
  toast.error(title, {
    description: [reason, text].filter(Boolean).join('\n\n'),
    duration: 0,
    onClose: beforeClose(() => false),
    ...(retry
      ? { action: { label: i18n.t('common.retry'), onClick: retry }, secondAction: copyAction }
      : { action: copyAction }),
  });
}

/** Until it is saved after all. */
export function holdUnsaved(text: string, save: (text: string) => Promise<unknown>, error: unknown): void {
  // Each failed retry holds the same text again, with the newest error as its reason, so the words
  // survive however often saving fails.
  const retry = () => void save(text).catch((next: unknown) => holdUnsaved(text, save, next));
  hold(i18n.t('toast.notSaved'), text, describeFailure(error), retry);
}

/** For what was written in a chat that somebody else has deleted, perhaps this very moment. */
export function holdDraft(text: string, chat: string, isBeingWritten: boolean): void {
  const [title, reason] = [i18n.t('toast.deletedElsewhere', { name: chat }), i18n.t('toast.draftOfDeleted')];
  // The dialog's textarea takes the focus, so further keystrokes land in the draft. Nobody waits
  // for the answer, as the dialog does the copying itself.
  if (isBeingWritten) void heldDraftSlot.ask({ title, reason, text });
  else hold(title, text, reason);
}
