/*
 * Binds a boolean setting to a toggle row: the stored value is the checked state, and a flip goes
 * straight to the setter.
 */
import { SettingsToggle } from '../../components/settings/index.ts';
import type { Setting } from '../../hooks/use-setting.ts';

interface StoredToggleProps {
  setting: Setting<boolean>;
  label: string;
  description: string;
}

/** A switch that is written at once. */
export const StoredToggle = ({ setting, ...texts }: StoredToggleProps) => (
  <SettingsToggle {...texts} checked={setting.value} onCheckedChange={setting.set} />
);
