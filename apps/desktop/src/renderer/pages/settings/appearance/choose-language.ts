/*
 * Switches the interface language first and then passes it to the desktop API. If either step
 * fails, the former language returns and the user is told.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { showSettingFailure } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';

export async function chooseLanguage(code: string): Promise<void> {
  const before = i18n.language;
  try {
    await i18n.changeLanguage(code);
    await desktopApi().changeLanguage(code);
  } catch (failure) {
    await i18n.changeLanguage(before);
    showSettingFailure(failure);
  }
}
