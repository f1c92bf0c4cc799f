/*
 * Shows the settings controls in two entries, one for choosing a value and one for switches and
 * texts. Each preview holds its value in local React state and hands the same value and setter to
 * several controls, so a change in one shows in the others. The playground's own controls supply
 * just disabled and error.
 */
import { useState } from 'react';
import {
  SettingsCard,
  SettingsInputRow,
  SettingsMenuSelectRow,
  SettingsRadioCard,
  SettingsRadioGroup,
  SettingsRadioOption,
  SettingsSecretInput,
  SettingsSection,
  SettingsSegmentedControl,
  SettingsSegmentedControlCard,
  SettingsSelectRow,
  SettingsTextarea,
  SettingsToggle,
} from '../../../components/settings/index.ts';
import { entry } from '../../registry/entry.ts';

/**
 * The values have to match those written by hand on the radio cards in Choices, since a choice
 * made in a menu must also mark a card.
 */
const OPTIONS = [
  { value: 'daily', label: 'Daily' },
  { value: 'weekly', label: 'Weekly' },
  { value: 'never', label: 'Never' },
];

function Choices({ disabled }: { disabled: boolean }) {
  // Has to start with a value from OPTIONS, or no control would show a choice.
  const [value, onValueChange] = useState('daily');
  // The radio group can't take this spread, because it gets its options as children; it receives
  // value and onValueChange separately.
  const choice = { value, onValueChange, options: OPTIONS };
  return (
    <SettingsSection title="Summary" description="One value in each control" className="w-full max-w-xl">
      <SettingsCard>
        <SettingsMenuSelectRow {...choice} label="Menu" disabled={disabled} />
        <SettingsSelectRow {...choice} label="Select" disabled={disabled} />
      </SettingsCard>
      <SettingsSegmentedControl {...choice} />
      <SettingsSegmentedControlCard {...choice} />
      <SettingsRadioGroup value={value} onValueChange={onValueChange}>
        <SettingsRadioCard value="daily" label="Daily" description="Each morning" expandedContent="At 9:00" />
        <SettingsRadioCard value="weekly" label="Weekly" description="On Mondays" disabled={disabled} />
        <SettingsRadioOption value="never" label="Never" description="No summary" />
      </SettingsRadioGroup>
    </SettingsSection>
  );
}

function Fields({ disabled, error }: { disabled: boolean; error: string }) {
  const [value, onChange] = useState('');
  const [checked, setChecked] = useState(true);
  // One text serves three inputs, so typing in "Text" also fills "Secret" and "Notes". The limit
  // of 20 is given to the textarea alone.
  const field = { value, onChange, disabled, error, inCard: true };
  return (
    <SettingsCard className="w-full max-w-xl">
      <SettingsToggle label="Switch" checked={checked} disabled={disabled} onCheckedChange={setChecked} />
      <SettingsInputRow {...field} label="Text" />
      <SettingsSecretInput {...field} label="Secret" />
      <SettingsTextarea {...field} label="Notes" maxLength={20} />
    </SettingsCard>
  );
}

export const entries = [
  entry(Choices, {
    id: 'settings-choices',
    name: 'Choices',
    description: 'The ways to choose one value of a few',
    category: 'Settings',
    controls: { disabled: false },
  }),
  entry(Fields, {
    id: 'settings-fields',
    name: 'Fields',
    description: 'Switches and texts',
    category: 'Settings',
    controls: { disabled: false, error: '' },
  }),
];
