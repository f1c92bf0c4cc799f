import { i18n } from '@velto/shared/i18n/instance';
import { confirm } from '../confirm.ts';

/** For a form whose file someone else has changed since it was read. */
export const confirmOverwrite = (): Promise<boolean> =>
  confirm({
    title: i18n.t('editor.changedTitle'),
    description: i18n.t('editor.changedBody'),
    confirmLabel: i18n.t('editor.overwrite'),
    destructive: true,
  });
