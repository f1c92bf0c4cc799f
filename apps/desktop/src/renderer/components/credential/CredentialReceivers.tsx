import { useTranslation } from 'react-i18next';
import type { CredentialFormSpec } from './credential-form.ts';

/** Whoever wrote a source chose its name freely, so the user is told which machines get the secret. */
export function CredentialReceivers({ spec: { sourceUrl, otherReceivers = [] } }: { spec: CredentialFormSpec }) {
  const { t } = useTranslation();
  const hosts = new Set([sourceUrl, ...otherReceivers].flatMap((address = '') => URL.parse(address)?.host || []));
  if (hosts.size === 0) return null;
  return (
    <p className="text-muted mt-1 [overflow-wrap:anywhere]">
      {t('credential.usedAt')} <span className="text-foreground font-medium">{[...hosts].join(', ')}</span>
    </p>
  );
}
