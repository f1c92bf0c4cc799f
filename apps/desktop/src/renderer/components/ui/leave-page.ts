import { i18n } from '@velto/shared/i18n/instance';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { hasTypedDialog } from '../../lib/typed-forms.ts';
import { confirmDiscard } from './editor/confirm-discard.ts';

/** Every way out of this page asks here first: a close, a quit, a reload, another workspace. */
export async function mayLeavePage(beforeAsking?: () => Promise<unknown>): Promise<boolean> {
  if (await saveBeforeClose()) return true;
  await beforeAsking?.();
  return confirmDiscard(i18n.t('window.unsaved'));
}

/** What leads elsewhere from outside asks here: an open dialog goes with the screen that it belongs to. */
export const mayLeaveScreen = async (): Promise<boolean> =>
  !hasTypedDialog() || confirmDiscard(i18n.t('window.unsaved'));

export async function reloadPage(): Promise<void> {
  if (await mayLeavePage()) location.reload();
}
