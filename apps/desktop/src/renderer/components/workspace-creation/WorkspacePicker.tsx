/*
 * Loads the workspaces of the server and offers a name field for creating another one there. Both
 * ways lead to `open`, which first gets an id, either the clicked one or that of the workspace
 * just created, and then hands it to `onSelectWorkspace`. Loading and opening share one error
 * text, and one busy flag locks the whole form.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { RemoteWorkspaceSummary } from '@velto/shared/protocol/host';
import { Spinner } from '@velto/ui';
import { Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { ErrorText } from '../ui/field.tsx';
import { ChoiceCard } from '../ui/step-form.tsx';
import { AddWorkspaceContainer, AddWorkspacePrimaryButton, NameField } from './primitives.tsx';

/** A thin client asks which of the server's workspaces it is to show. */
export function WorkspacePicker({ onSelectWorkspace }: { onSelectWorkspace: (workspaceId: string) => Promise<void> }) {
  const { t } = useTranslation();
  // Undefined while the list is loading, which shows the spinner. An empty array means that there
  // are none, or that loading failed.
  const [workspaces, setWorkspaces] = useState<RemoteWorkspaceSummary[]>();
  const [error, setError] = useState<string>();
  const [name, setName] = useState('');
  const [isBusy, setBusy] = useState(false);
  useEffect(() => {
    desktopApi()
      .getServerWorkspaces()
      .then(setWorkspaces, (failure: unknown) => {
        // Takes the spinner away, so that a failure leaves the message and the name field.
        setWorkspaces([]);
        setError(describeFailure(failure) ?? t('toast.serverUnreachable'));
      });
  }, [t]);
  /** Stays busy after a success: the window is about to leave. */
  const open = (findId: () => Promise<string>) => {
    setBusy(true);
    // Finding the id and selecting it form one chain, so a rejection of either ends in the catch
    // below, which unlocks the form for another try.
    findId()
      .then((id) => onSelectWorkspace(id))
      .catch((failure: unknown) => {
        setError(describeFailure(failure) ?? t('toast.actionFailed'));
        setBusy(false);
      });
  };
  return (
    <main className="flex h-full overflow-y-auto p-4">
      <AddWorkspaceContainer
        title={t('workspace.selectWorkspace')}
        description={t('workspace.selectWorkspaceDesc')}
        isBusy={isBusy}
        onSubmit={() => open(async () => (await desktopApi().createServerWorkspace(name.trim())).id)}
      >
        <ErrorText>{error}</ErrorText>
        <div className="border-line flex flex-col gap-1.5 border-b pb-4 empty:hidden">
          {!workspaces && <Spinner className="mx-auto" />}
          {workspaces?.map(({ id, name: title, slug }) => (
            <ChoiceCard
              key={id}
              icon={Array.from(title)[0]?.toUpperCase()}
              title={title}
              description={slug}
              onClick={() => open(async () => id)}
            />
          ))}
        </div>
        <NameField value={name} onChange={setName} />
        <AddWorkspacePrimaryButton disabled={!name.trim()} loading={isBusy}>
          <Plus />
          {t('workspace.createWorkspace')}
        </AddWorkspacePrimaryButton>
      </AddWorkspaceContainer>
    </main>
  );
}
