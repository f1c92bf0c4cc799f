import { i18n } from '@velto/shared/i18n/instance';
import { mainLog } from '../logger/index.ts';
import type { Shell } from '../shell/types.ts';

/** Nobody knows what an uncaught exception left half done: each one saves the chats, the first also tells the user. */
export function adviseRestartAfterExceptions(
  shell: Pick<Shell, 'messageBox' | 'relaunch'>,
  saveChats: () => Promise<unknown>,
): void {
  let hasAdvised = false;
  const recover = async () => {
    await saveChats().catch((error: unknown) => mainLog.error('Sessions could not be written:', error));
    if (hasAdvised) return;
    hasAdvised = true;
    const choice = await shell.messageBox({
      type: 'warning',
      message: i18n.t('restartAdvice.title'),
      detail: i18n.t('restartAdvice.detail'),
      buttons: [i18n.t('restartAdvice.later'), i18n.t('toast.restart')],
      // The box may come up in the middle of typing.
      defaultId: 0,
      cancelId: 0,
    });
    if (choice === 1) await shell.relaunch();
  };
  process.on('uncaughtException', () => void recover().catch(mainLog.error));
}
