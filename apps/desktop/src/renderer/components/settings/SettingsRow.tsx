/*
 * Lays out one setting as a row, with the label and its texts on the left and the control on the
 * right. SettingsRow passes every prop it doesn't use itself to SettingsRowLabel, so label,
 * description, error and htmlFor are handled there alone. In a narrow panel the two parts stack.
 */
import { cn } from '@velto/ui';
import type { ReactNode } from 'react';
import { CARD_INSETS, settingsUI } from './settings-ui.ts';

interface SettingsRowLabelProps {
  label: ReactNode;
  description?: string;
  error?: string;
  /** The control that the label names, and that a click on it reaches. */
  htmlFor?: string;
  className?: string;
}

/** Descriptions wrap: cut to one line, most translations would lose their end. */
export function SettingsRowLabel({ label, description, error, htmlFor, className }: SettingsRowLabelProps) {
  const Label = htmlFor ? 'label' : 'div';
  return (
    <div className={cn('min-w-0', className)}>
      <Label htmlFor={htmlFor} className={cn('block', settingsUI.label)}>
        {label}
      </Label>
      {description && <div className={settingsUI.description}>{description}</div>}
      {error && (
        <div role="alert" className={settingsUI.error}>
          {error}
        </div>
      )}
    </div>
  );
}

interface SettingsRowProps extends SettingsRowLabelProps {
  children?: ReactNode;
  /** Makes the whole row a button. */
  onClick?: () => void;
  action?: ReactNode;
  inCard?: boolean;
}

/**
 * The widths are those of the containers named `panel` and `shell`, not of the window, so the row
 * needs them among its ancestors to adapt.
 */
const ROW = [
  'flex w-full items-center gap-4 text-left',
  '@max-md/panel:flex-col @max-md/panel:items-stretch @max-md/panel:gap-2.5',
  '@max-3xl/shell:[&_:is(input,textarea,[data-slot=select-trigger])]:min-h-11 @max-3xl/shell:[&_:is(input,textarea)]:text-[16px]',
].join(' ');

export function SettingsRow({ children, onClick, action, className, inCard = true, ...label }: SettingsRowProps) {
  // As a button the whole row is one control, and HTML allows no other interactive element in it:
  // children and action should then be plain content, and htmlFor left out. Its type is set
  // because a button inside a form submits by default.
  const Row = onClick ? 'button' : 'div';
  return (
    <Row
      data-layout="settings-row"
      type={onClick && 'button'}
      onClick={onClick}
      className={cn(ROW, inCard ? CARD_INSETS : 'py-3', onClick && 'hover:bg-fill-1 -outline-offset-2', className)}
    >
      <SettingsRowLabel {...label} className="flex-1" />
      {(children || action) && (
        <div
          data-layout="settings-control"
          className="flex shrink-0 flex-wrap items-center gap-3 @max-md/panel:*:data-[slot=select-trigger]:w-full"
        >
          {children}
          {action}
        </div>
      )}
    </Row>
  );
}
