import { i18n } from '@velto/shared/i18n/instance';

/** Some operations answer their failure instead of throwing it. */
export function throwIfRefused(answer: unknown, fallbackKey = 'toast.unknownError'): void {
  const { success, error } = (answer ?? {}) as { success?: boolean; error?: string };
  if (success === false) throw new Error(error || i18n.t(fallbackKey));
}
