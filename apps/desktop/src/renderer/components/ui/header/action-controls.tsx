/*
 * Draws menu items and tooltips for commands, so that both show the same translated label and the
 * same hotkey. Callers name an action, and its texts come from the registry and the translations.
 */
import { DropdownMenuShortcut, Hint, StyledDropdownMenuItem, type TriggerElement } from '@velto/ui';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ActionId } from '../../../actions/definitions.ts';
import { useActionLabel } from '../../../actions/registry.tsx';

/**
 * The registry's label is the default for `t`, and appears where the language has no text under
 * `shortcuts.action.` plus the action's id.
 */
function useTranslatedAction(action: ActionId) {
  const { t } = useTranslation();
  const { label, hotkey } = useActionLabel(action);
  return { label: t(`shortcuts.action.${action}`, label), hotkey };
}

interface ActionMenuItemProps {
  action: ActionId;
  onClick?: () => void;
  /** In place of the command's own label. */
  children?: ReactNode;
}

/**
 * Children replace only the label; the hotkey of the action is still shown. It runs nothing by
 * itself: the caller passes `onClick`.
 */
export function ActionMenuItem({ action, onClick, children }: ActionMenuItemProps) {
  const { label, hotkey } = useTranslatedAction(action);
  return (
    <StyledDropdownMenuItem onClick={onClick}>
      {children || label}
      {hotkey && <DropdownMenuShortcut>{hotkey}</DropdownMenuShortcut>}
    </StyledDropdownMenuItem>
  );
}

export function ActionTooltip({ action, children }: { action: ActionId; children: TriggerElement }) {
  const { label, hotkey } = useTranslatedAction(action);
  // `Hint` is given undefined in place of a null hotkey.
  return (
    <Hint label={label} hotkey={hotkey ?? undefined}>
      {children}
    </Hint>
  );
}
