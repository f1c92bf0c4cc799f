/*
 * Text fields for settings, each controlled by its caller through value and onChange. useField
 * turns the shared props into what the input elements take, with a fresh id, and the frame around
 * the field gets the same id so that its label points at the control. The frame is either
 * LabelledBlock, with the label above, or SettingsRow, with the label beside.
 */
import { cn } from '@velto/ui';
import { useId, type ChangeEvent, type KeyboardEvent, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from '../ui/input.tsx';
import { SecretInput } from '../ui/secret-input.tsx';
import { Textarea } from '../ui/textarea.tsx';
import { CARD_INSETS, settingsUI } from './settings-ui.ts';
import { SettingsRow, SettingsRowLabel } from './SettingsRow.tsx';

export interface LabelledBlockProps {
  label?: string;
  /** Shown only with a label. */
  description?: string;
  error?: string;
  className?: string;
  /**
   * Left out, it means no insets here, but SettingsInputRow hands it to SettingsRow, where left
   * out means on.
   */
  inCard?: boolean;
}

interface FieldProps extends LabelledBlockProps {
  value: string;
  onChange: (value: string) => void;
  placeholder?: string;
  disabled?: boolean;
  onBlur?: () => void;
}

/**
 * The id must be the one the control inside carries, or a click on the label reaches nothing.
 * Without a label the description isn't drawn either, while an error still is.
 */
export function LabelledBlock({
  id,
  label,
  description,
  error,
  className,
  inCard,
  children,
}: LabelledBlockProps & { id: string; children: ReactNode }) {
  return (
    <div className={cn('flex flex-col gap-2', inCard && CARD_INSETS, className)}>
      {label && <SettingsRowLabel label={label} description={description} htmlFor={id} />}
      {children}
      {error && (
        <p role="alert" className={settingsUI.error}>
          {error}
        </p>
      )}
    </div>
  );
}

/**
 * Calls useId, so it must run once per field and unconditionally. The caller's onChange gets the
 * text, not the event.
 */
function useField({ value, onChange, placeholder, disabled, error, onBlur }: FieldProps) {
  return {
    id: useId(),
    value,
    placeholder,
    disabled,
    onBlur,
    'aria-invalid': Boolean(error),
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => onChange(target.value),
  };
}

export interface SettingsInputProps extends FieldProps {
  type?: 'text' | 'password' | 'email' | 'url';
  action?: ReactNode;
  onKeyDown?: (event: KeyboardEvent) => void;
}

export function SettingsInput(props: SettingsInputProps) {
  const { type = 'text', action, onKeyDown } = props;
  // The caller's props are not spread onto the input: only these reach it, so a new prop has to be
  // added here or in useField.
  const field = { ...useField(props), onKeyDown, spellCheck: false };
  return (
    <LabelledBlock {...props} id={field.id}>
      <div className="flex items-center gap-2">
        <div className="min-w-0 flex-1">
          {type === 'password' ? <SecretInput {...field} /> : <Input {...field} type={type} />}
        </div>
        {action}
      </div>
    </LabelledBlock>
  );
}

export type SettingsSecretInputProps = FieldProps;

export function SettingsSecretInput(props: SettingsSecretInputProps) {
  const { t } = useTranslation();
  // The type comes after the spread and so can't be overridden. An empty placeholder is kept,
  // since only a missing one falls back to the translated text.
  return <SettingsInput {...props} type="password" placeholder={props.placeholder ?? t('common.enterValue')} />;
}

export type SettingsInputRowProps = Omit<SettingsInputProps, 'action' | 'onKeyDown'> & { label: string };

export function SettingsInputRow(props: SettingsInputRowProps) {
  const { label, description, error, className, inCard, type = 'text' } = props;
  const field = useField(props);
  return (
    <SettingsRow {...{ label, description, error, className, inCard }} htmlFor={field.id}>
      <Input {...field} type={type} className="w-50 @max-md/panel:w-full" />
    </SettingsRow>
  );
}

export interface SettingsTextareaProps extends FieldProps {
  /** Counted against, but typing goes on. */
  maxLength?: number;
  rows?: number;
  /** Names a field that has no label of its own. */
  ariaLabel?: string;
}

export function SettingsTextarea(props: SettingsTextareaProps) {
  const { value, error, maxLength, rows = 4, ariaLabel } = props;
  const field = useField(props);
  const hasLimit = maxLength !== undefined;
  // Length is in UTF-16 units, so an emoji such as 😀 counts as two: "ab😀" is 4 and over a limit of
  // 3. Exactly 3 is still within it, and a limit of 0 counts as a limit. Being over marks the
  // field invalid even without an error, which is why aria-invalid is set after the spread.
  const isOver = hasLimit && value.length > maxLength;
  return (
    <LabelledBlock {...props} id={field.id}>
      <div className="relative">
        <Textarea
          {...field}
          aria-label={ariaLabel}
          aria-invalid={isOver || Boolean(error)}
          className={cn('resize-y', hasLimit && 'pb-7')}
          // A field that grows with its text ignores the attribute.
          style={{ minHeight: `max(120px, ${rows}lh + 14px)` }}
        />
        {hasLimit && (
          <span
            className={cn('tabular absolute right-3 bottom-2 text-xs', isOver ? 'text-destructive-ink' : 'text-faint')}
          >
            {value.length}/{maxLength}
          </span>
        )}
      </div>
    </LabelledBlock>
  );
}
