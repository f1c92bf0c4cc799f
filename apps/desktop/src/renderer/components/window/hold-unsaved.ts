import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { beforeClose } from '../../lib/before-close.ts';
import { toast } from '../ui/toaster.tsx';
import { showFailure } from './show-failure.ts';

/** The field of this text is gone, so a toast keeps it until it is saved or the user gives it up. */
export function holdUnsaved(text: string, save: (text: string) => Promise<unknown>, error: unknown): void {
  const retry = () => void save(text).catch((next: unknown) => holdUnsaved(text, save, next));
  const copy = () => void navigator.clipboard.writeText(text).catch(showFailure);
  toast.error(i18n.t('toast.notSaved'), {
    description: [describeFailure(error), text].filter(Boolean).join('\n\n'),
    duration: 0,
    onClose: beforeClose(() => false),
    action: { label: i18n.t('common.retry'), onClick: retry },
    secondAction: { label: i18n.t('common.copy'), onClick: copy },
  });
}
