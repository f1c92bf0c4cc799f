import { atom, useAtomValue } from 'jotai';
import { atomFamily } from 'jotai-family';
import { useTranslation } from 'react-i18next';
import { windowWorkspaceIdAtom } from '../../../atoms/sessions/sessions.ts';
import { useActiveWorkspace } from '../../../context/AppShellContext.tsx';
import { followWorkspaceFolder } from '../../../lib/connection/workspace-folder.ts';

/** The shell and the canvas above it both show it, and one look at the folder serves them. */
const awayAtoms = atomFamily((workspaceId: string | null) => {
  const isAwayAtom = atom(false);
  isAwayAtom.onMount = (setAway) => (workspaceId ? followWorkspaceFolder(workspaceId, setAway) : undefined);
  return isAwayAtom;
});

/** Stands for as long as the folder of the window's workspace can't be reached. */
export function WorkspaceAwayBanner() {
  const { t } = useTranslation();
  const isAway = useAtomValue(awayAtoms(useAtomValue(windowWorkspaceIdAtom)));
  const workspace = useActiveWorkspace();
  if (!isAway) return null;
  return (
    <div role="alert" className="border-line bg-destructive/10 text-destructive-ink shrink-0 border-t px-4 py-1.5">
      <p className="truncate font-medium">{t('workspace.away')}</p>
      <p className="text-sm wrap-anywhere">
        {t('workspace.awayDesc')} {!workspace?.remoteServer && <span className="font-mono">{workspace?.rootPath}</span>}
      </p>
    </div>
  );
}
