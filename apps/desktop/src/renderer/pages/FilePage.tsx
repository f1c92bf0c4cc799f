/*
 * Shows the file whose path the preview atom holds, under a header with that file's name. Without
 * a path the header gets no title, while the viewer is still rendered and is handed the empty
 * path.
 */
import { fileNameOf } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { filesPreviewPathAtom } from '../atoms/files-media.ts';
import { FileViewer } from '../components/files/FileViewer.tsx';
import { PanelHeader } from '../components/panel/PanelHeader.tsx';
import { displayName } from '../lib/workspace-files.ts';

/** Beside the lists of files and media. */
export function FilePage() {
  const path = useAtomValue(filesPreviewPathAtom);
  return (
    <>
      <PanelHeader title={path ? displayName({ name: fileNameOf(path), origin: 'upload' }) : undefined} />
      <FileViewer path={path} />
    </>
  );
}
