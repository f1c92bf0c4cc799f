/*
 * A settings section that explains a feature in a few paragraphs, with a link to its documentation
 * where such links are enabled.
 */
import { DOCS_LINKS_ENABLED, getDocUrl } from '@velto/shared/docs/links';
import { useTranslation } from 'react-i18next';
import { SettingsCard, SettingsSection } from '../../../components/settings/index.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';

interface AboutSectionProps {
  title: string;
  paragraphs: string[];
  /**
   * Follows getDocUrl's own parameter, so a feature that it doesn't accept fails to compile.
   */
  feature: Parameters<typeof getDocUrl>[0];
}

/**
 * The paragraphs' texts serve as their React keys, so they must differ from one another.
 */
export function AboutSection({ title, paragraphs, feature }: AboutSectionProps) {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  return (
    <SettingsSection title={title}>
      <SettingsCard divided={false} className="text-muted flex flex-col items-start gap-2 px-4 py-3.5">
        {paragraphs.map((text) => (
          <p key={text}>{text}</p>
        ))}
        {DOCS_LINKS_ENABLED && (
          <button type="button" className="underline" onClick={() => onOpenUrl(getDocUrl(feature))}>
            {t('chat.learnMore')}
          </button>
        )}
      </SettingsCard>
    </SettingsSection>
  );
}
