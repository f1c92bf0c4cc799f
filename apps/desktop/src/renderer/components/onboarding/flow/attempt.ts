import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import type { ApiSetupMethod } from '../records.ts';
import { apiSetupMethodToConnectionSetup, resolveSlugForMethod, type SetupOptions } from './setup-mapping.ts';

/** One try at a connection. Its steps throw what the user should read. */
export interface Attempt {
  editingSlug?: string | null;
  /** Aborted once the user has gone back, closed the wizard or begun another try. */
  signal: AbortSignal;
  onSaved?: () => void;
}

/** Asks the server each time: another window may have added a connection, which would be written over. */
export async function findSlug(method: ApiSetupMethod, { editingSlug }: Attempt): Promise<string> {
  const used = editingSlug ? [] : await desktopApi().getUsedLlmConnectionSlugs();
  return resolveSlugForMethod(method, editingSlug, new Set(used));
}

/** `signedInSlug` is where a sign-in has stored its tokens already. */
export async function saveConnection(
  attempt: Attempt,
  method: ApiSetupMethod,
  options: SetupOptions = {},
  signedInSlug?: string,
): Promise<void> {
  const setup = apiSetupMethodToConnectionSetup(method, options, signedInSlug ?? (await findSlug(method, attempt)));
  attempt.signal.throwIfAborted();
  const result = await desktopApi().setupLlmConnection({ ...setup, ...(attempt.editingSlug && { updateOnly: true }) });
  throwIfRefused(result, 'onboarding.errors.saveFailed');
  attempt.onSaved?.();
}
