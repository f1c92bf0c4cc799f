/*
 * Shows the shortcut reference as a settings page, passing in a frame that puts each group of keys
 * into a titled settings card.
 */
import { SettingsCard, SettingsPage, SettingsSection } from '../../components/settings/index.ts';
import { ShortcutsReference, type ShortcutsFrameProps } from './ShortcutsReference.tsx';

const Card = ({ title, children }: ShortcutsFrameProps) => (
  <SettingsSection title={title}>
    <SettingsCard className="px-4 *:*:min-h-11">{children}</SettingsCard>
  </SettingsSection>
);

export const ShortcutsPage = () => (
  <SettingsPage id="shortcuts" isText>
    <ShortcutsReference Frame={Card} className="gap-8" />
  </SettingsPage>
);
