import { useTranslation } from 'react-i18next';

/** Whoever wrote a source chose its name freely, so the user is told which machines get the secret. */
export function CredentialReceivers({ addresses }: { addresses: (string | undefined)[] }) {
  const { t } = useTranslation();
  const hosts = new Set(addresses.flatMap((address = '') => URL.parse(address)?.host || []));
  if (hosts.size === 0) return null;
  return (
    <p className="text-muted mt-1 [overflow-wrap:anywhere]">
      {t('credential.usedAt')} <span className="text-foreground font-medium">{[...hosts].join(', ')}</span>
    </p>
  );
}
