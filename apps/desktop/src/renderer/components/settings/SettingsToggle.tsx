/*
 * A row with a switch whose state lies with the caller. The whole text is a label for the switch,
 * so a click on the description flips it too.
 */
import { cn } from '@velto/ui';
import { useId, type ReactNode } from 'react';
import { Switch } from '../ui/switch.tsx';
import { CARD_INSETS, settingsUI } from './settings-ui.ts';

export interface SettingsToggleProps {
  label: ReactNode;
  description?: string;
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  disabled?: boolean;
  className?: string;
  inCard?: boolean;
}

export function SettingsToggle({
  label,
  description,
  checked,
  onCheckedChange,
  disabled,
  className,
  inCard = true,
}: SettingsToggleProps) {
  // One id yields three: the switch's own, and those of the label and the description. The switch
  // is named by the label part alone, since the surrounding label element would otherwise add the
  // description to its name; that is announced separately, and only referred to when it is drawn.
  const id = useId();
  return (
    <div data-layout="settings-row" className={cn('flex items-center gap-4', inCard ? CARD_INSETS : 'py-3', className)}>
      <label htmlFor={id} className={cn('min-w-0 flex-1 select-none', disabled && 'opacity-50')}>
        <span id={`${id}-label`} className={cn('block', settingsUI.label)}>
          {label}
        </span>
        {description && (
          <span id={`${id}-description`} className={cn('block', settingsUI.description)}>
            {description}
          </span>
        )}
      </label>
      <Switch
        id={id}
        data-layout="settings-control"
        aria-labelledby={`${id}-label`}
        aria-describedby={description && `${id}-description`}
        checked={checked}
        disabled={disabled}
        onCheckedChange={(next) => onCheckedChange(next)}
      />
    </div>
  );
}
