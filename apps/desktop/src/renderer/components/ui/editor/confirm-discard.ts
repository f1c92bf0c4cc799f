import { i18n } from '@velto/shared/i18n/instance';
import { confirm } from '../confirm-dialog.tsx';

export const confirmDiscard = (): Promise<boolean> =>
  confirm({ title: i18n.t('editor.discardTitle'), confirmLabel: i18n.t('editor.discard'), destructive: true });
