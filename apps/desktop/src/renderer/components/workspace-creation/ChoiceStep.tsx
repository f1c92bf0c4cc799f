/*
 * Shows the ways to add a workspace as cards and hands the chosen step to onChoose, which leaves
 * the switching to the parent. The card for a remote server stays hidden until a key combination
 * brings it out, and the same combination hides it again. The step names and the props shared by
 * the creating steps are declared here too.
 */
import type { RemoteServerConfig } from '@velto/shared/config/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { Cloud, FolderOpen, FolderPlus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { ChoiceCard } from '../ui/step-form.tsx';
import { AddWorkspaceContainer } from './primitives.tsx';

export type CreationStep = 'choice' | 'create' | 'open' | 'remote';

/** Of the steps that make a workspace. */
export interface StepProps {
  isCreating: boolean;
  onBack: () => void;
  /**
   * The screen that supplies this reports a failure itself and then resolves, so a step can't tell
   * from the promise whether a workspace was made.
   */
  onCreate: (folderPath: string, name: string, remoteServer?: RemoteServerConfig) => Promise<void>;
}

const CARDS = [
  { step: 'create', Icon: FolderPlus, title: 'workspace.createNew', text: 'workspace.createNewDesc' },
  { step: 'open', Icon: FolderOpen, title: 'workspace.openFolder', text: 'workspace.openFolderDesc' },
  { step: 'remote', Icon: Cloud, title: 'workspace.connectRemote', text: 'workspace.connectRemoteDesc' },
] as const;

export function ChoiceStep({ onChoose }: { onChoose: (step: CreationStep) => void }) {
  const { t } = useTranslation();
  const [showsRemote, setShowsRemote] = useState(false);
  useEffect(() => {
    // Without the channel that tests a connection no listener is set, and the remote card can't be
    // brought out.
    if (!desktopApi().isChannelAvailable(RPC_CHANNELS.remote.TEST_CONNECTION)) return undefined;
    // With or without Shift, since GNOME keeps the former for itself. By position, since Option changes the letter.
    const toggle = (event: KeyboardEvent) => {
      // Ctrl+Alt+R or Cmd+Option+R; Alt alone or Ctrl alone passes through untouched.
      if (event.code !== 'KeyR' || !event.altKey || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      event.stopPropagation();
      setShowsRemote((isShown) => !isShown);
    };
    // The capture phase gets the key before the handlers of focused elements, and stopPropagation
    // then keeps it from them. The removal has to name the same phase, or the listener would stay.
    window.addEventListener('keydown', toggle, true);
    return () => window.removeEventListener('keydown', toggle, true);
  }, []);
  return (
    <AddWorkspaceContainer title={t('workspace.addWorkspace')} description={t('workspace.addWorkspaceDesc')}>
      <div className="flex flex-col gap-2">
        {CARDS.filter(({ step }) => step !== 'remote' || showsRemote).map(({ step, Icon, title, text }) => (
          <ChoiceCard
            key={step}
            autoFocus={step === 'create'}
            className="py-3"
            icon={<Icon className={step === 'create' ? 'text-accent-ink' : undefined} />}
            title={t(title)}
            description={t(text)}
            onClick={() => onChoose(step)}
          />
        ))}
      </div>
    </AddWorkspaceContainer>
  );
}
