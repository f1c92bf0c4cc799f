import type { FileStat } from '@velto/shared/protocol/contract/files';
import { extensionOf, usePlatform } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { nodeViewerAtom } from '../viewers/node-viewer.ts';

/** A file travels in one message, and one of 100 MiB ends the connection. */
export const MAX_PREVIEW_BYTES = 50_000_000;
/** An answer may list a whole repository. */
const MAX_CHECKED = 100;

export type NodeFile = FileStat & { path: string };

async function statAll(paths: readonly string[]): Promise<NodeFile[]> {
  const statOf = async (path: string) => {
    const stat = await desktopApi()
      .statFile(path)
      .catch(() => null);
    return stat ? [{ ...stat, path }] : [];
  };
  return (await Promise.all(paths.slice(0, MAX_CHECKED).map(statOf))).flat();
}

/** Those of the paths that are readable files, not only talked about. Asked again for each new list. */
export function useExistingFiles(paths: readonly string[]): NodeFile[] {
  const [found, setFound] = useState<NodeFile[]>([]);
  useEffect(() => {
    if (paths.length === 0) return undefined;
    let isCurrent = true;
    void statAll(paths).then((files) => isCurrent && setFound(files));
    return () => {
      isCurrent = false;
    };
  }, [paths]);
  return found.filter(({ path }) => paths.includes(path));
}

export const isPage = (path: string): boolean => ['html', 'htm'].includes(extensionOf(path));

/** In the window's own previews where they can show the file, else with the system. */
export function useOpenFile(): (file: NodeFile) => void {
  const { onOpenFile, onOpenFileExternal } = usePlatform();
  const show = useSetAtom(nodeViewerAtom);
  return ({ path, size }) => {
    if (size > MAX_PREVIEW_BYTES && onOpenFileExternal) onOpenFileExternal(path);
    else if (isPage(path)) show({ kind: 'page', path });
    else onOpenFile?.(path);
  };
}
