/*
 * Builds menu commands from a translation function: one for each permission mode, in the shared
 * order, and one for compacting. The texts are translated at the call, so a change of language
 * needs a new one.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode } from '@velto/shared/permissions/mode-types';
import type { TFunction } from 'i18next';
import { Minimize2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { MODE_KEYS, ModeIcon } from '../pickers/permission-modes.tsx';

/**
 * With the narrower `Id`, a chosen mode command gives a `PermissionMode` without a cast.
 */
export interface SlashCommand<Id extends string = string> {
  id: Id;
  label: string;
  description: string;
  icon: ReactNode;
}

export const modeCommands = (t: TFunction): SlashCommand<PermissionMode>[] =>
  PERMISSION_MODE_ORDER.map((mode) => ({
    id: mode,
    label: t(MODE_KEYS[mode].name),
    description: t(MODE_KEYS[mode].description),
    icon: <ModeIcon mode={mode} />,
  }));

export const compactCommand = (t: TFunction): SlashCommand => ({
  id: 'compact',
  label: t('composer.compact'),
  description: t('composer.compactDescription'),
  icon: <Minimize2 />,
});
