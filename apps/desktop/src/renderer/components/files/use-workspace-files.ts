import { unpackFiles } from '@velto/shared/protocol/packed-files';
import { useEffect } from 'react';
import { entityListFamily } from '../../atoms/entities/entity-list.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useEntityList } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';

const fileLists = entityListFamily({
  name: 'workspace files',
  load: async (id) => unpackFiles(await desktopApi().listWorkspaceFiles(id, { packed: true })),
  listen: (onChange, id) => desktopApi().onSessionEvent(({ type }) => type === 'complete' && onChange(id)),
});

let readers = 0;

/** The files of all chats. The list can be large, so it is let go with the last screen that shows it. */
export function useWorkspaceFiles() {
  const { activeWorkspaceId } = useAppShellContext();
  useEffect(() => {
    readers += 1;
    return () => {
      readers -= 1;
      if (readers === 0) fileLists.remove(activeWorkspaceId);
    };
  }, [activeWorkspaceId]);
  const [files, load] = useEntityList(fileLists, activeWorkspaceId);
  return { files, load };
}

/** Has the server list the files while the code that shows them is still on its way. */
export function WorkspaceFilesPreload(): null {
  useWorkspaceFiles();
  return null;
}
