import { useTranslation } from 'react-i18next';

/** Whoever wrote a source chose its name freely, so the user is told which machine gets the secret. */
export function CredentialReceiver({ sourceUrl = '' }: { sourceUrl?: string }) {
  const { t } = useTranslation();
  const host = URL.parse(sourceUrl)?.host;
  if (!host) return null;
  return (
    <p className="text-muted mt-1 [overflow-wrap:anywhere]">
      {t('credential.usedAt')} <span className="text-foreground font-medium">{host}</span>
    </p>
  );
}
