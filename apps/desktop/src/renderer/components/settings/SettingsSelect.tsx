/*
 * A dropdown for a setting, either under its label or at the end of a row. useSelect prepares the
 * same props for both, and its id links the label to the control.
 */
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import { Select } from '../ui/select.tsx';
import { LabelledBlock, type LabelledBlockProps } from './SettingsInput.tsx';
import { SettingsRow } from './SettingsRow.tsx';

export interface SettingsSelectOption {
  value: string;
  label: string;
}

export interface SettingsSelectProps extends LabelledBlockProps {
  value: string;
  onValueChange: (value: string) => void;
  options: readonly SettingsSelectOption[];
  placeholder?: string;
  disabled?: boolean;
}

/**
 * A value that is not among the options becomes null, so that the placeholder shows: with options
 * a and b, a stored "c" reads as nothing chosen. The caller isn't told, and its value stays "c"
 * until the user picks another.
 */
function useSelect({ value, onValueChange, options, placeholder, disabled }: SettingsSelectProps) {
  const { t } = useTranslation();
  return {
    id: useId(),
    items: options,
    value: options.some((option) => option.value === value) ? value : null,
    onValueChange,
    disabled,
    placeholder: placeholder ?? t('common.select'),
  };
}

export function SettingsSelect(props: SettingsSelectProps) {
  const select = useSelect(props);
  return (
    <LabelledBlock {...props} id={select.id}>
      <Select {...select} />
    </LabelledBlock>
  );
}

export type SettingsSelectRowProps = SettingsSelectProps & { label: string };

export function SettingsSelectRow(props: SettingsSelectRowProps) {
  const { label, description, className, inCard } = props;
  const select = useSelect(props);
  return (
    <SettingsRow {...{ label, description, className, inCard }} htmlFor={select.id}>
      <Select {...select} className="w-45" />
    </SettingsRow>
  );
}
