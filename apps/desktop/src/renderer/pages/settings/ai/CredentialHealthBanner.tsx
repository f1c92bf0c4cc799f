/*
 * Warns when the stored credentials are reported unhealthy and offers to sign in again. It reads
 * the health through the desktop API, shows at most one issue, and opens the connection wizard for
 * the default connection. Nothing is rendered while the state is healthy.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { useSetAtom } from 'jotai';
import { TriangleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { connectionWizardAtom } from '../../../atoms/shell.ts';
import { Button } from '../../../components/ui/button.tsx';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';

const ISSUE_KEYS = new Map([
  ['file_corrupted', 'settings.ai.credentialCorrupted'],
  ['decryption_failed', 'settings.ai.credentialOtherMachine'],
  ['no_default_credentials', 'settings.ai.credentialNotFound'],
]);

/** Loads by itself: no other value's failure may keep this warning away. */
export function CredentialHealthBanner() {
  const { t } = useTranslation();
  const { llmConnections } = useAppShellContext();
  const openWizard = useSetAtom(connectionWizardAtom);
  // Starting out healthy keeps the warning from flashing up before the first answer.
  const { value, reload } = useSetting({
    initial: { healthy: true, issues: [] },
    read: () => desktopApi().getCredentialHealth(),
  });
  // A changed connection list may have cured or caused an issue, so the health is read again
  // whenever the list changes.
  useEffect(() => void reload(), [reload, llmConnections]);
  // Only the first issue is shown; an unhealthy answer with an empty list shows nothing.
  const [issue] = value.healthy ? [] : value.issues;
  if (!issue) return null;
  // Types missing from the map fall back to the translated message of the issue itself.
  const key = ISSUE_KEYS.get(issue.type);
  const slug = llmConnections.find(({ isDefault }) => isDefault)?.slug;
  return (
    <div
      role="alert"
      className="bg-info/8 ring-info/25 flex flex-wrap items-center gap-3 rounded-lg p-4 ring-1 ring-inset"
    >
      <TriangleAlert className="text-info-ink size-4 shrink-0" />
      <div className="min-w-48 flex-1">
        <p className="font-medium">{t('settings.ai.credentialIssue')}</p>
        <p className="text-muted">{key ? t(key) : translateEngineText(issue.message)}</p>
      </div>
      <Button variant="outline" size="sm" onClick={() => openWizard({ kind: 'reauth', slug })}>
        {t('onboarding.reauth.title')}
      </Button>
    </div>
  );
}
