/*
 * Puts a titled settings section around one card. The title, description and class go to the
 * section unchanged, and the content goes into a card without dividers.
 */
import type { ReactNode } from 'react';
import { SettingsCard } from '../settings/SettingsCard.tsx';
import { SettingsSection } from '../settings/SettingsSection.tsx';

export interface Info_SectionProps {
  title: string;
  description?: string;
  actions?: ReactNode;
  /** Each brings its own padding. */
  children: ReactNode;
  className?: string;
}

export function Info_Section({ actions, children, ...section }: Info_SectionProps) {
  return (
    <SettingsSection {...section} action={actions}>
      <SettingsCard divided={false}>{children}</SettingsCard>
    </SettingsSection>
  );
}
