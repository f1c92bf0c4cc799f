import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { toast } from '../ui/toaster.tsx';

export const reasonOf = (failure: unknown): string => describeFailure(failure) ?? i18n.t('common.error');

/** Tells the user how a call ended, and answers whether it worked. */
export async function attempt(call: Promise<unknown>, successText?: string): Promise<boolean> {
  try {
    await call;
    if (successText) toast.success(successText);
    return true;
  } catch (failure) {
    toast.error(reasonOf(failure));
    return false;
  }
}
