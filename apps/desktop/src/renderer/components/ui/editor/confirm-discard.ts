/*
 * Asks, as a destructive choice, whether edits may be dropped; the caller may add an explanation.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { confirm } from '../confirm.ts';

export const confirmDiscard = (description?: string): Promise<boolean> =>
  confirm({
    title: i18n.t('editor.discardTitle'),
    description,
    confirmLabel: i18n.t('editor.discard'),
    destructive: true,
  });
