import { statSync } from 'node:fs';
import { join } from 'node:path';
import { i18n } from '@velto/shared/i18n/instance';
import { recordOf } from '@velto/shared/utils/bundle';
import { isSameList } from '@velto/shared/utils/same';
import { PAGES_FOLDER } from '../host/paths.ts';
import { mainLog } from '../logger/index.ts';
import type { Shell } from '../shell/types.ts';

type Advising = Pick<Shell, 'messageBox' | 'relaunch'>;

/** Nobody knows what an uncaught exception left half done: each one saves the chats, the first also tells the user. */
export function adviseRestartAfterExceptions(shell: Advising, saveChats: () => Promise<unknown>): void {
  let hasAdvised = false;
  const recover = async () => {
    await saveChats().catch((error: unknown) => mainLog.error('Sessions could not be written:', error));
    if (hasAdvised) return;
    hasAdvised = true;
    await adviseRestart(shell, i18n.t('restartAdvice.title'));
  };
  process.on('uncaughtException', () => void recover().catch(mainLog.error));
}

/** Every start from the sources, or after the system's packages were updated, loads these as they are then. */
const BUILT_FILES = [recordOf('launch'), join(PAGES_FOLDER, 'index.html')];

/**
 * For each further start, which only brings this process forward. After an update it would pass for the new version,
 * while the screens that it has yet to load are gone.
 */
export function adviseRestartAfterUpdate(shell: Advising, files: string[] = BUILT_FILES): () => Promise<void> {
  const readTimes = () => files.map((path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs);
  const loaded = readTimes();
  let isAdvising = false;
  return async () => {
    if (isAdvising || isSameList(readTimes(), loaded)) return;
    isAdvising = true;
    await adviseRestart(shell, i18n.t('toast.restartToApply')).finally(() => (isAdvising = false));
  };
}

async function adviseRestart(shell: Advising, message: string): Promise<void> {
  const choice = await shell.messageBox({
    type: 'warning',
    message,
    detail: i18n.t('restartAdvice.detail'),
    buttons: [i18n.t('restartAdvice.later'), i18n.t('toast.restart')],
    // The box may come up in the middle of typing.
    defaultId: 0,
    cancelId: 0,
  });
  if (choice === 1) await shell.relaunch();
}
