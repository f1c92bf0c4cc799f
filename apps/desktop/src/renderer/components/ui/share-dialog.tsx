/*
 * Asks for a PIN in a dialog and hands the answer back as a promise. `promptShare` puts a request
 * into a slot at module level, so it can be called from outside React; the host reads that request
 * and draws the question while there is one. The form answers with the full options, and
 * cancelling answers with null. For this to work the host has to be mounted.
 */
import type { ShareOptions } from '@velto/shared/protocol/sessions';
import { cn } from '@velto/ui';
import { Lock } from 'lucide-react';
import { useId, useRef, useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from './button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from './dialog.tsx';
import { Input, Label } from './input.tsx';
import { createPromptSlot } from './prompt-slot.ts';

/**
 * `mode` and `messageIds` pass through to the answer unchanged; the other two fields affect the
 * heading alone.
 */
export interface SharePromptBase extends Pick<ShareOptions, 'mode' | 'messageIds'> {
  /** How many messages are chosen, for the heading. */
  count?: number;
  /** In place of the usual heading. */
  title?: string;
}

/** Whoever has the link can try PINs at home; four digits fall in minutes. */
const SHORTEST_PIN = 6;
const { ask, settle, useRequest } = createPromptSlot<SharePromptBase, ShareOptions | null>(null);

/** Asks for the PIN of a share; null when the user cancels. It publishes nothing. */
export const promptShare = (base: SharePromptBase = {}): Promise<ShareOptions | null> => ask(base);

function PinQuestion({ mode, messageIds, count, title }: SharePromptBase) {
  const { t } = useTranslation();
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  // The typed text lives as long as the question is mounted, so it is gone once the request is
  // null.
  const [typed, setTyped] = useState('');
  // Spaces around the PIN neither count nor get sent: " 12345 " has five characters and is
  // refused.
  const pin = typed.trim();
  const isValid = pin.length >= SHORTEST_PIN;
  // A count of 0 gives the general heading, as a missing one does. A `title` from the caller wins
  // over both.
  const usualTitle = count ? t('dialog.share.selectionTitle', { count }) : t('dialog.share.title');
  const submit = (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew. The length is
    // tested once more below, so the answer does not rest on the button's disabled state.
    event.preventDefault();
    if (isValid) settle({ mode, messageIds, pin });
  };
  return (
    <DialogContent initialFocus={field} className="max-w-[420px]">
      <form onSubmit={submit} className="contents">
        <DialogHeader title={title ?? usualTitle} description={t('dialog.share.pinHint')} />
        <div className="flex flex-col gap-1.5">
          <Label htmlFor={id}>
            <Lock className="text-faint" />
            {t('dialog.share.pinLabel')}
          </Label>
          <Input
            ref={field}
            id={id}
            inputMode="numeric"
            autoComplete="off"
            placeholder={t('dialog.share.pinPlaceholder')}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
          <p className={cn('text-faint text-sm', (!typed || isValid) && 'invisible')}>
            {t('dialog.share.pinPlaceholder')}
          </p>
        </div>
        <DialogFooter>
          <Button type="button" variant="outline" onClick={() => settle(null)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" disabled={!isValid}>
            {t('dialog.share.submit')}
          </Button>
        </DialogFooter>
      </form>
    </DialogContent>
  );
}

/** Mounted once, near the root. */
export function ShareDialogHost() {
  // The request decides whether the dialog is open. Closing it in some other way than by its
  // buttons counts as a cancel and settles with null.
  const request = useRequest();
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && settle(null)}>
      {request && <PinQuestion {...request} />}
    </Dialog>
  );
}
