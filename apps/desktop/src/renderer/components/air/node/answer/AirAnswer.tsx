import {
  AirAnswer as AnswerView,
  extensionOf,
  MarkdownImageContext,
  Picture,
  resolveInFolder,
  usePlatform,
} from '@velto/ui';
import { useSetAtom } from 'jotai';
import { useCallback, useMemo, type ComponentProps } from 'react';
import { useActiveWorkspace } from '../../../../context/AppShellContext.tsx';
import { decodePath, isLocalPath } from '../files/air-artefacts.ts';
import { FilePicture } from '../files/FilePicture.tsx';
import { isPage, useExistingFiles } from '../files/node-files.ts';
import { nodeViewerAtom } from '../viewers/node-viewer.ts';

const PICTURE_EDGE = 1024;

function PictureOnDisk({ path, alt }: { path: string; alt?: string }) {
  const show = useSetAtom(nodeViewerAtom);
  const [file] = useExistingFiles(useMemo(() => [path], [path]));
  if (!file) return <span className="text-faint">{alt}</span>;
  const open = () => show({ kind: 'pictures', pictures: [{ source: path }], index: 0 });
  return <FilePicture {...file} edge={PICTURE_EDGE} label={alt} className="max-w-[min(100%,560px)]" onOpen={open} />;
}

function AnswerPicture(props: ComponentProps<'img'>) {
  const source = decodePath(props.src ?? '');
  return isLocalPath(source) ? <PictureOnDisk path={source} alt={props.alt} /> : <Picture {...props} />;
}

const PICTURES = { Image: AnswerPicture };

/** What a link in a block's text leads to. Blocks work in their workspace's folder. */
export function useAnswerLinks() {
  const { onOpenUrl, onOpenFile, onOpenFileExternal } = usePlatform();
  const root = useActiveWorkspace()?.rootPath ?? '';
  const show = useSetAtom(nodeViewerAtom);
  const onFileClick = useCallback(
    (path: string, line?: number) => {
      const file = resolveInFolder(path, root);
      // The system's programs can't be told of a line. And a browser would run the scripts of a page or a drawing,
      // which could send away what an agent has put there.
      if (line || extensionOf(file) === 'svg') onOpenFile?.(file, line);
      else if (isPage(file)) show({ kind: 'page', path: file });
      else (onOpenFileExternal ?? onOpenFile)?.(file);
    },
    [onOpenFile, onOpenFileExternal, root, show],
  );
  return { onUrlClick: onOpenUrl, onFileClick };
}

/** A block's answer, with links that open and the pictures that it made. */
export function AirAnswer({ text, isStreaming }: { text: string; isStreaming?: boolean }) {
  const links = useAnswerLinks();
  return (
    <MarkdownImageContext value={PICTURES}>
      <AnswerView text={text} isStreaming={isStreaming} draggableImages {...links} />
    </MarkdownImageContext>
  );
}
