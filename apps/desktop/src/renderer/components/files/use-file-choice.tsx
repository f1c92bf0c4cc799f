import { useAtom } from 'jotai';
import { useState } from 'react';
import { filesPreviewPathAtom } from '../../atoms/files-media.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import type { FileGroup } from '../../lib/workspace-files.ts';
import { FilePreviewSheet } from './FilePreviewSheet.tsx';

/** The file that the page beside a list shows. A narrow window has no such page: the caller draws `sheet`. */
export function useFileChoice(groups: readonly FileGroup[]) {
  const { isCompactMode } = useAppShellContext();
  const beside = useAtom(filesPreviewPathAtom);
  const inSheet = useState<string | null>(null);
  const [selectedPath, onOpen] = isCompactMode ? inSheet : beside;
  const sheet = isCompactMode && selectedPath && (
    <FilePreviewSheet
      path={selectedPath}
      paths={groups.flatMap(({ files }) => files.map(({ path }) => path))}
      onChange={onOpen}
    />
  );
  return { selectedPath, onOpen, sheet };
}
