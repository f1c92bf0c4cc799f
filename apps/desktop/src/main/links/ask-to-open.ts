import { i18n } from '@velto/shared/i18n/instance';
import type { Page, Shell } from '../shell/types.ts';

/** Whether the user wants what somebody else would have opened. */
export async function askToOpen(
  shell: Pick<Shell, 'messageBox'>,
  question: 'shell.openPage' | 'shell.openWindow',
  address: string,
  parent?: Page,
): Promise<boolean> {
  const buttons = [i18n.t('common.cancel'), i18n.t('common.open')];
  const message = i18n.t(question);
  // A long address would push the buttons off the screen.
  const detail = address.length > 300 ? `${address.slice(0, 300)}…` : address;
  return (
    (await shell.messageBox({ type: 'question', buttons, defaultId: 0, cancelId: 0, message, detail }, parent)) === 1
  );
}
