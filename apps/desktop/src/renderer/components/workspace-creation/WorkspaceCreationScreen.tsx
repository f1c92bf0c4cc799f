/*
 * Fills the window with the steps for adding a workspace and holds which step is shown and whether
 * work is under way. The steps collect the input and call back; creating and reconnecting both go
 * through one guard that lets a single job run at a time. Before a folder becomes a workspace, the
 * user is asked about the parts found in it that can act. While a job runs, the dialog can't be
 * closed.
 */
import type { RemoteServerConfig, Workspace } from '@velto/shared/config/types';
import { i18n } from '@velto/shared/i18n/instance';
import { ForeignBlock, IconButton } from '@velto/ui';
import { X } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { confirm } from '../ui/confirm.ts';
import { Dialog, DialogContent } from '../ui/dialog.tsx';
import { failWith } from '../ui/show-failure.ts';
import { ChoiceStep, type CreationStep, type StepProps } from './ChoiceStep.tsx';
import { ConnectRemoteStep } from './ConnectRemoteStep.tsx';
import { CreateNewStep } from './CreateNewStep.tsx';
import { OpenFolderStep } from './OpenFolderStep.tsx';
import { useWorkspaceCreation } from './use-workspace-creation.ts';

/** For a folder that has been a workspace, perhaps somebody else's. */
async function confirmTrust(folderPath: string): Promise<boolean> {
  const parts = await desktopApi().findActingParts(folderPath);
  // A folder in which nothing is found is opened without a question.
  if (parts.length === 0) return true;
  return confirm({
    title: i18n.t('workspace.trustFolder'),
    description: (
      <>
        {i18n.t('workspace.trustFolderDesc')}
        <ForeignBlock className="mt-3">{parts.join('\n')}</ForeignBlock>
      </>
    ),
    confirmLabel: i18n.t('common.open'),
  });
}

interface WorkspaceCreationScreenProps {
  /** Opens at the remote step, to give this workspace another address or token. */
  reconnectWorkspace?: Workspace;
  onWorkspaceCreated: (workspace: Workspace) => void;
  /**
   * A rejection is not caught on this screen but reaches the remote step through the promise of
   * onUpdate.
   */
  onReconnectWorkspace: (workspaceId: string, server: RemoteServerConfig) => Promise<void>;
  onClose: () => void;
}

export function WorkspaceCreationScreen(props: WorkspaceCreationScreenProps) {
  const { reconnectWorkspace, onWorkspaceCreated, onReconnectWorkspace, onClose } = props;
  const { t } = useTranslation();
  // A reconnect skips the choice, and its way back closes the screen instead of leading to cards
  // that were never shown.
  const [step, setStep] = useState<CreationStep>(reconnectWorkspace ? 'remote' : 'choice');
  const [isCreating, setCreating] = useState(false);
  // A ref, since a second call from the same render would still read the old isCreating.
  const running = useRef<Promise<void>>(undefined);
  /** A step may ask twice before it has seen that it is busy. */
  const once = (work: () => Promise<void>) => {
    setCreating(true);
    // While a job runs, a second call gets the promise of the first and its own work is never
    // started. The finally callback runs only after this assignment, even for work that settles at
    // once, so the ref is reliably emptied and a later try can start.
    running.current ??= work().finally(() => {
      running.current = undefined;
      setCreating(false);
    });
    return running.current;
  };
  const report = failWith(t('toast.failedToCreateWorkspace'));
  const stepProps: StepProps = {
    isCreating,
    onBack: reconnectWorkspace ? onClose : () => setStep('choice'),
    // The rest parameter carries the name and, for a remote workspace, the server on to
    // createWorkspace unchanged.
    onCreate: (folderPath, ...workspace) =>
      once(async () => {
        try {
          // A refusal ends the job without a message; the step stays open with what was typed.
          if (!(await confirmTrust(folderPath))) return;
          onWorkspaceCreated(await desktopApi().createWorkspace(folderPath, ...workspace));
        } catch (error) {
          // Caught inside the job, so the screen stays open after a failure and the user can try
          // again.
          report(error);
        }
      }),
  };
  // Escape and the like arrive as onOpenChange and are ignored during a job, just as the close
  // button is disabled then.
  return (
    <Dialog open onOpenChange={() => isCreating || onClose()}>
      <DialogContent
        aria-label={t('workspace.addWorkspace')}
        showCloseButton={false}
        className="bg-background size-full max-h-none max-w-none overflow-hidden rounded-none p-0"
      >
        <div aria-hidden className="violet-mesh" />
        <div className="relative flex h-full overflow-y-auto px-4 py-12">
          {step === 'choice' && <ChoiceStep onChoose={setStep} />}
          {step === 'create' && <CreateNewStep {...stepProps} />}
          {step === 'open' && <OpenFolderStep {...stepProps} />}
          {step === 'remote' && (
            <ConnectRemoteStep
              {...stepProps}
              reconnectWorkspace={reconnectWorkspace}
              onUpdate={(id, server) => once(() => onReconnectWorkspace(id, server))}
            />
          )}
        </div>
        <IconButton
          icon={<X />}
          label={t('common.close')}
          className="absolute top-3 right-3"
          disabled={isCreating}
          onClick={onClose}
        />
      </DialogContent>
    </Dialog>
  );
}

/**
 * Connects the screen to the hook that supplies its props, which leaves the screen itself usable
 * with props from elsewhere.
 */
export function WorkspaceCreationHost() {
  return <WorkspaceCreationScreen {...useWorkspaceCreation()} />;
}
