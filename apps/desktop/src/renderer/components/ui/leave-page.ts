import { i18n } from '@velto/shared/i18n/instance';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { confirmDiscard } from './editor/confirm-discard.ts';

/** Every way out of this page asks here first: a close, a quit, a reload, another workspace. */
export async function mayLeavePage(beforeAsking?: () => Promise<unknown>): Promise<boolean> {
  if (await saveBeforeClose()) return true;
  await beforeAsking?.();
  return confirmDiscard(i18n.t('window.unsaved'));
}

export async function reloadPage(): Promise<void> {
  if (await mayLeavePage()) location.reload();
}
