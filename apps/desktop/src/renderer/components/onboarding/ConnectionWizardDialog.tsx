import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { useAtom } from 'jotai';
import { useEffectEvent, useLayoutEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { connectionWizardAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { Dialog, DialogContent } from '../ui/dialog.tsx';
import { showFailure } from '../ui/show-failure.ts';
import { getEditInitialValues, getSetupMethodForConnection } from './flow/setup-mapping.ts';
import { useOnboarding } from './flow/use-onboarding.ts';
import { OnboardingWizard } from './OnboardingWizard.tsx';

interface ConnectionWizardProps {
  /** The one that gets a new key or sign-in; without it a connection is added. */
  connection?: LlmConnectionWithStatus;
  onSaved: () => Promise<void>;
  onClose: () => void;
}

export function ConnectionWizard({ connection, onSaved, onClose }: ConnectionWizardProps) {
  const { t } = useTranslation();
  const wizard = useOnboarding({
    initialStep: 'provider-select',
    editingSlug: connection?.slug,
    onConfigSaved: () => void onSaved().catch(showFailure),
    onComplete: onClose,
    onDismiss: onClose,
  });
  const beginEdit = useEffectEvent(() => {
    if (!connection) return;
    const method = getSetupMethodForConnection(connection);
    wizard.jumpToCredentials(method);
    wizard.onStartOAuth(method);
  });
  // Before the first paint, or the list of providers would flash.
  useLayoutEffect(() => beginEdit(), []);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent aria-label={t('onboarding.connection')} className="max-w-[496px] overflow-hidden p-0">
        <OnboardingWizard
          {...wizard}
          inDialog
          onSkipSetup={undefined}
          editInitialValues={connection && getEditInitialValues(connection)}
        />
      </DialogContent>
    </Dialog>
  );
}

export function ConnectionWizardDialog() {
  const { llmConnections, workspaceDefaultLlmConnection, refreshLlmConnections } = useAppShellContext();
  const [request, setRequest] = useAtom(connectionWizardAtom);
  const wanted = request?.kind === 'add' ? undefined : (request?.slug ?? workspaceDefaultLlmConnection);
  // Found once: saving changes the list, and must not turn an addition into an edit.
  const [connection] = useState(() => llmConnections.find(({ slug }) => slug === wanted));
  return <ConnectionWizard connection={connection} onSaved={refreshLlmConnections} onClose={() => setRequest(null)} />;
}
