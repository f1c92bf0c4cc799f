import { i18n } from '@velto/shared/i18n/instance';
import { desktopApi } from '../../lib/desktop-api.ts';
import { confirm } from '../ui/confirm.ts';
import { showFailure } from '../ui/show-failure.ts';

/** A program chooses the words of its link freely, and they may fill the whole terminal. */
export async function openLink(address: string): Promise<void> {
  const description = URL.parse(address)?.href ?? address;
  const question = { title: i18n.t('terminal.openLink'), description, confirmLabel: i18n.t('common.open') };
  if (await confirm(question)) await desktopApi().openUrl(address).catch(showFailure);
}
