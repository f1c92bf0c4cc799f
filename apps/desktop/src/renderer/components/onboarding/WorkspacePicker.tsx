import type { Workspace } from '@velto/shared/config/types';
import { VeltoMark } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { Button } from '../ui/button.tsx';

interface WorkspacePickerProps {
  workspaces: Workspace[];
  onSelectWorkspace: (workspaceId: string) => void;
}

/** A thin client asks which of the server's workspaces it is to show. */
export function WorkspacePicker({ workspaces, onSelectWorkspace }: WorkspacePickerProps) {
  const { t } = useTranslation();
  return (
    <main className="flex h-full overflow-y-auto p-6">
      <div className="m-auto flex w-full max-w-[380px] flex-col gap-2 pb-[8vh]">
        <VeltoMark className="size-8" />
        <h1 className="mt-4 mb-3 text-xl font-semibold tracking-[-0.015em]">{t('workspace.selectWorkspace')}</h1>
        {workspaces.map(({ id, name }) => (
          <Button key={id} variant="outline" size="lg" className="justify-start" onClick={() => onSelectWorkspace(id)}>
            <span className="truncate">{name}</span>
          </Button>
        ))}
      </div>
    </main>
  );
}
