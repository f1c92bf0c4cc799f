/*
 * Draws a Markdown text in a scrolling block and, on request, the same text again in an overlay.
 * Both drawings share one function, so links behave alike and only the mode and the spacing
 * differ. Web links go to the platform as they are, while file links are first resolved against
 * the folder of the text.
 */
import { cn, Markdown, PreviewOverlay, resolveInFolder, usePlatform } from '@velto/ui';
import { useCallback, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { FullscreenButton } from './FullscreenButton.tsx';

export interface Info_MarkdownProps {
  children: string;
  maxHeight?: number;
  mode?: 'minimal' | 'full';
  fullscreen?: boolean;
  fullscreenTitle?: string;
  /** Links to files start from it. */
  folderPath?: string;
  className?: string;
}

/**
 * Up to three marks count: `## Use` matches, while `#### Use` and `#tag` do not and get the
 * block's own top padding.
 */
const STARTS_WITH_HEADING = /^\s*#{1,3}\s/;

export function Info_Markdown({
  children,
  maxHeight,
  mode = 'minimal',
  fullscreen,
  fullscreenTitle,
  folderPath,
  className,
}: Info_MarkdownProps) {
  const { t } = useTranslation();
  const { onOpenUrl, onOpenFile } = usePlatform();
  // Does nothing where the platform offers no `onOpenFile`. A path such as `docs/a.md` from the
  // folder `/skills/notes` opens as `/skills/notes/docs/a.md`.
  const openFile = useCallback(
    (path: string, line?: number) => onOpenFile?.(resolveInFolder(path, folderPath), line),
    [onOpenFile, folderPath],
  );
  const [isOpen, setOpen] = useState(false);
  // A heading brings its own margin.
  const hasHeading = STARTS_WITH_HEADING.test(children);
  const draw = (look: typeof mode, looks: string) => (
    // Agents do what such a text says. Whoever looks it over before has to see all that they read.
    <Markdown isToBeApproved mode={look} className={looks} onUrlClick={onOpenUrl} onFileClick={openFile}>
      {children}
    </Markdown>
  );
  return (
    <div className={cn('group/block relative', className)}>
      {fullscreen && (
        <FullscreenButton className="bg-paper absolute top-2 right-2 z-10" onClick={() => setOpen(true)} />
      )}
      <div className={cn('overflow-y-auto px-5 pb-4', !hasHeading && 'pt-4')} style={{ maxHeight }}>
        {draw(mode, cn(hasHeading && '[&_:is(h1,h2,h3):first-child]:mt-4!'))}
      </div>
      <PreviewOverlay isOpen={isOpen} onClose={() => setOpen(false)} title={fullscreenTitle ?? t('table.document')}>
        {draw('full', 'px-6 py-5')}
      </PreviewOverlay>
    </div>
  );
}
