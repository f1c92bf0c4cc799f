import { i18n } from '@velto/shared/i18n/instance';
import type { ReactNode } from 'react';
import { createPromptSlot } from './prompt-slot.ts';

export interface ConfirmOptions {
  title: string;
  description?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  destructive?: boolean;
}

interface Question extends ConfirmOptions {
  isUnexpected?: boolean;
}

export const confirmSlot = createPromptSlot<Question, boolean>(false);

/** The window's one way to ask yes or no; any code may call it. A newer question cancels an open one. */
export const confirm = (options: ConfirmOptions): Promise<boolean> => confirmSlot.ask(options);

/** For what another program asks: it could swap the open question just before the click, so it is told no instead. */
export const confirmUnlessAsking = async (options: ConfirmOptions): Promise<boolean> =>
  !confirmSlot.isAsking() && confirmSlot.ask({ ...options, isUnexpected: true });

export const confirmDeletion = (name: string): Promise<boolean> =>
  confirm({
    title: i18n.t('dialog.deleteEntity.title', { name }),
    description: i18n.t('dialog.cannotBeUndone'),
    confirmLabel: i18n.t('common.delete'),
    destructive: true,
  });

export const confirmDiscard = (description?: string): Promise<boolean> =>
  confirm({
    title: i18n.t('editor.discardTitle'),
    description,
    confirmLabel: i18n.t('editor.discard'),
    destructive: true,
  });

/** For a form whose file someone else has changed since it was read. */
export const confirmOverwrite = (): Promise<boolean> =>
  confirm({
    title: i18n.t('editor.changedTitle'),
    description: i18n.t('editor.changedBody'),
    confirmLabel: i18n.t('editor.overwrite'),
    destructive: true,
  });
