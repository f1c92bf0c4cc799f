import { cn, Markdown, PreviewOverlay } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { FullscreenButton } from './FullscreenButton.tsx';

export interface Info_MarkdownProps {
  children: string;
  maxHeight?: number;
  mode?: 'minimal' | 'full';
  fullscreen?: boolean;
  fullscreenTitle?: string;
  className?: string;
}

const STARTS_WITH_HEADING = /^\s*#{1,3}\s/;

export function Info_Markdown({
  children,
  maxHeight,
  mode = 'minimal',
  fullscreen,
  fullscreenTitle,
  className,
}: Info_MarkdownProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // A heading brings its own margin.
  const hasHeading = STARTS_WITH_HEADING.test(children);
  return (
    <div className={cn('group/block relative', className)}>
      {fullscreen && (
        <FullscreenButton className="bg-paper absolute top-2 right-2 z-10" onClick={() => setOpen(true)} />
      )}
      <div className={cn('overflow-y-auto px-5 pb-4', !hasHeading && 'pt-4')} style={{ maxHeight }}>
        <Markdown mode={mode} className={cn(hasHeading && '[&_:is(h1,h2,h3):first-child]:mt-4!')}>
          {children}
        </Markdown>
      </div>
      <PreviewOverlay isOpen={isOpen} onClose={() => setOpen(false)} title={fullscreenTitle ?? t('table.document')}>
        <Markdown mode="full" className="px-6 py-5">
          {children}
        </Markdown>
      </PreviewOverlay>
    </div>
  );
}
