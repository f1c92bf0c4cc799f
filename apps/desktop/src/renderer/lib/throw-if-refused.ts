import { i18n } from '@velto/shared/i18n/instance';
import type { SuccessResult } from '@velto/shared/protocol/sessions';

/** Some operations answer their failure instead of throwing it. */
export function throwIfRefused(answer: unknown, fallbackKey = 'toast.unknownError'): void {
  const { success, error, said } = (answer ?? {}) as Partial<SuccessResult>;
  if (success === false) throw Object.assign(new Error(error || i18n.t(fallbackKey)), { said });
}
