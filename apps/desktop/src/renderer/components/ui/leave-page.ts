import { i18n } from '@velto/shared/i18n/instance';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { giveUpTyped, hasTypedDialog } from '../../lib/typed-forms.ts';
import { confirmDiscard } from './confirm.ts';

/** Every way out of this page asks here first: a close, a quit, a reload, another workspace. */
export async function mayLeavePage(beforeAsking?: () => Promise<unknown>): Promise<boolean> {
  if (await saveBeforeClose()) return true;
  await beforeAsking?.();
  return confirmDiscard(i18n.t('window.unsaved'));
}

/**
 * What leads elsewhere from outside asks here: an open dialog would hide where the user is led, or go with its screen.
 */
export async function mayLeaveScreen(): Promise<boolean> {
  if (!hasTypedDialog()) return true;
  const isAgreed = await confirmDiscard(i18n.t('window.unsaved'));
  if (isAgreed) giveUpTyped();
  return isAgreed;
}

export async function reloadPage(): Promise<void> {
  if (await mayLeavePage()) location.reload();
}
