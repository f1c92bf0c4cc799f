import { i18n } from '@velto/shared/i18n/instance';
import type { Shell } from '../../shell/types.ts';

/** Puts the question of `GuestRights` to the user, in the window that is in use. */
export const askForGuest =
  (shell: Pick<Shell, 'messageBox'>) =>
  async (address: string, host?: string): Promise<boolean> => {
    const server = URL.parse(address)?.host ?? address;
    const buttons = [i18n.t('common.cancel'), i18n.t('permission.allow')];
    const [message, detail] = host
      ? [i18n.t('shell.guestReach'), i18n.t('shell.guestReachDesc', { server, host })]
      : [i18n.t('shell.guestBrowse'), i18n.t('shell.guestBrowseDesc', { server })];
    return (await shell.messageBox({ type: 'question', buttons, defaultId: 0, cancelId: 0, message, detail })) === 1;
  };
