/*
 * Builds the outline of a settings page: groups under an h2, sections under an h3, and cards
 * within the sections. SettingsSection draws the heading and leaves its children as they are,
 * while SettingsCardSection wraps them in a SettingsCard and so gets dividers between the rows.
 */
import { cn } from '@velto/ui';
import { useId, type ReactNode } from 'react';
import { SettingsCard } from './SettingsCard.tsx';
import { settingsUI } from './settings-ui.ts';

interface SettingsSectionProps {
  title: string;
  /**
   * Rendered inside a paragraph, so it may hold links or emphasis but no block elements such as a
   * div or a list.
   */
  description?: ReactNode;
  children: ReactNode;
  className?: string;
  variant?: 'default' | 'danger';
  action?: ReactNode;
}

export function SettingsSection({ title, description, children, className, variant, action }: SettingsSectionProps) {
  // Ties the section to its heading, which gives it an accessible name.
  const id = useId();
  return (
    <section aria-labelledby={id} className={cn('flex flex-col gap-3', className)}>
      <div className="flex items-start gap-4 pl-1">
        <div className="min-w-0 flex-1">
          <h3
            id={id}
            className={cn('text-md font-semibold wrap-anywhere', variant === 'danger' && 'text-destructive-ink')}
          >
            {title}
          </h3>
          {description && <p className={settingsUI.description}>{description}</p>}
        </div>
        {action && <div className="-mt-1 shrink-0">{action}</div>}
      </div>
      {children}
    </section>
  );
}

/** A section whose rows lie in one card. */
export const SettingsCardSection = ({ children, ...section }: SettingsSectionProps) => (
  <SettingsSection {...section}>
    <SettingsCard>{children}</SettingsCard>
  </SettingsSection>
);

interface SettingsGroupProps {
  title: string;
  children: ReactNode;
  className?: string;
}

/**
 * The negative margin pulls the first child closer to the heading: 32px of gap less 12px leaves
 * 20px, while the children stay 32px apart.
 */
export function SettingsGroup({ title, children, className }: SettingsGroupProps) {
  return (
    <div className={cn('flex flex-col gap-8', className)}>
      <h2 className="border-line text-muted -mb-3 border-b pb-2 text-xs font-semibold tracking-wider uppercase">
        {title}
      </h2>
      {children}
    </div>
  );
}

export const SettingsDivider = ({ className }: { className?: string }) => (
  <hr className={cn('border-line', className)} />
);
