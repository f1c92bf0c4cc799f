import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { reportError } from '../../lib/error-reporter.ts';
import { toast } from './toaster.tsx';

/** For something that the user asked for and that has no place of its own to say that it failed. */
export function showFailure(error: unknown): void {
  reportError(error);
  toast.error(i18n.t('toast.actionFailed'), { description: describeFailure(error) });
}

/** For a `catch`: says what failed, and below it why. */
export const failWith =
  (title: string) =>
  (error: unknown): undefined => {
    toast.error(title, { description: describeFailure(error) });
  };
