import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { beforeClose } from '../../lib/before-close.ts';
import { toast } from '../ui/toaster.tsx';
import { heldDraftSlot } from './HeldDraftDialog.tsx';
import { showFailure } from './show-failure.ts';

/** A toast that keeps a text whose field is gone, until the user gives it up. */
function hold(title: string, text: string, reason?: string, retry?: () => void): void {
  const copy = () => void navigator.clipboard.writeText(text).catch(showFailure);
  const copyAction = { label: i18n.t('common.copy'), onClick: copy };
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
  const retry = () => void save(text).catch((next: unknown) => holdUnsaved(text, save, next));
  hold(i18n.t('toast.notSaved'), text, describeFailure(error), retry);
}

/** For what was written in a chat that somebody else has deleted, perhaps this very moment. */
export function holdDraft(text: string, chat: string, isBeingWritten: boolean): void {
  const [title, reason] = [i18n.t('toast.deletedElsewhere', { name: chat }), i18n.t('toast.draftOfDeleted')];
  if (isBeingWritten) void heldDraftSlot.ask({ title, reason, text });
  else hold(title, text, reason);
}
