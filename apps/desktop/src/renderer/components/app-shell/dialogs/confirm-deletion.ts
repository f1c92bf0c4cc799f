/*
 * Asks the user to confirm a deletion by name, and passes on the promised yes or no.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { confirm } from '../../ui/confirm.ts';

export const confirmDeletion = (name: string): Promise<boolean> =>
  confirm({
    title: i18n.t('dialog.deleteEntity.title', { name }),
    description: i18n.t('dialog.cannotBeUndone'),
    confirmLabel: i18n.t('common.delete'),
    destructive: true,
  });
