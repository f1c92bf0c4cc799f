import { i18n } from '@velto/shared/i18n/instance';
import { saveBeforeClose } from '../../lib/before-close.ts';
import { confirm } from './confirm-dialog.tsx';

/** Every way out of this page asks here first: a close, a quit, a reload, another workspace. */
export async function mayLeavePage(beforeAsking?: () => Promise<unknown>): Promise<boolean> {
  if (await saveBeforeClose()) return true;
  await beforeAsking?.();
  const question = { title: i18n.t('editor.discardTitle'), description: i18n.t('window.unsaved') };
  return confirm({ ...question, confirmLabel: i18n.t('editor.discard'), destructive: true });
}

export async function reloadPage(): Promise<void> {
  if (await mayLeavePage()) location.reload();
}
