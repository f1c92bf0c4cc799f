/*
 * Fills the preview overlay from a file's path and a few options. The actions keep a fixed order:
 * the caller's own, then copying, then the ways to open the file elsewhere, which depend on what
 * the platform offers. An error stands above the content and does not replace it. Titles,
 * subtitles and paths go through escapeToLine before they are shown.
 */
import { ExternalLink, FolderOpen } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { escapeToLine } from '../../foreign/hidden-text.ts';
import { CopyButton } from '../../markdown/code/CopyButton.tsx';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { IconButton } from '../../widgets/IconButton.tsx';
import { fileNameOf } from '../classify-file.ts';
import { PreviewOverlay, type PreviewOverlayProps } from '../PreviewOverlay.tsx';

export interface OverlayProps extends Pick<
  PreviewOverlayProps,
  'isOpen' | 'onClose' | 'embedded' | 'badges' | 'actions'
> {
  /** The file's name unless given. */
  title?: string;
  subtitle?: string;
  filePath?: string;
  error?: string;
}

interface OverlayFrameProps extends OverlayProps {
  /**
   * A function is handed on to the copy button uncalled. An empty string brings no button.
   */
  textToCopy?: string | (() => string);
  /** As high as its content instead of the window. */
  fitsContent?: boolean;
  children: ReactNode;
}

function FileActions({ path }: { path: string }) {
  const { t } = useTranslation();
  // Without a provider the context is an empty object, so neither button appears.
  const { onOpenFileExternal, onRevealInFinder, fileManagerName: fileManager } = usePlatform();
  return (
    <>
      {onRevealInFinder && (
        <IconButton
          icon={<FolderOpen />}
          label={t('chat.showInFileManager', { fileManager })}
          onClick={() => onRevealInFinder(path)}
        />
      )}
      {onOpenFileExternal && (
        <IconButton
          icon={<ExternalLink />}
          label={t('preview.openExternally')}
          onClick={() => onOpenFileExternal(path)}
        />
      )}
    </>
  );
}

/** The frame with what most previews share: the file's name and ways out, copying, a failure. */
export function OverlayFrame(props: OverlayFrameProps) {
  const { isOpen, onClose, embedded, badges, filePath, error, textToCopy, fitsContent, children } = props;
  // Only a missing subtitle falls back to the path. An empty string is kept, so a caller can pass
  // one to show no subtitle at all.
  const subtitle = props.subtitle ?? filePath;
  // Given only the path "src/a.ts", the title is "a.ts", the subtitle is "src/a.ts", and hovering
  // shows the path as well.
  const title = (
    <span title={filePath && escapeToLine(filePath)}>
      {escapeToLine(props.title ?? fileNameOf(filePath ?? ''))}
      {subtitle && <span className="text-faint ml-2.5 text-sm font-normal">{escapeToLine(subtitle)}</span>}
    </span>
  );
  const actions = (
    <>
      {props.actions}
      {textToCopy && <CopyButton text={textToCopy} />}
      {filePath && <FileActions path={filePath} />}
    </>
  );
  // Unless the content sets the height, the overlay takes all it can get, and the children fill
  // what the error leaves free.
  return (
    <PreviewOverlay
      {...{ isOpen, onClose, embedded, title, badges, actions }}
      className={fitsContent ? undefined : 'h-full'}
    >
      <div className="flex h-full flex-col">
        {error && (
          <p role="alert" className="bg-destructive/8 text-destructive-ink px-5 py-2.5 [overflow-wrap:anywhere]">
            {error}
          </p>
        )}
        <div className="min-h-0 flex-1">{children}</div>
      </div>
    </PreviewOverlay>
  );
}
