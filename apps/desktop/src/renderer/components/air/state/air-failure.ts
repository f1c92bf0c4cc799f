import { describeFailure } from '@velto/shared/i18n/engine-text';
import { toast } from '../../ui/toaster.tsx';

/**
 * Raises an error toast under the caller's title, with the error described below.
 */
export const showAirFailure = (title: string, error: unknown): void =>
  void toast.error(title, { description: describeFailure(error) });
