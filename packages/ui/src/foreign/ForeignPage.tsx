/*
 * Shows a page in an iframe while it is near the view, and hands that iframe to drawingWatch. The
 * page goes by a name made from its text: once pausedPages has that name, the frame gives way to a
 * note with a button, which asks the store to show the page again. Pages with the same text are
 * therefore paused and shown together.
 */
import { useCallback, useMemo, useSyncExternalStore, type ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { usePlatform } from '../platform/PlatformContext.tsx';
import { drawingWatch } from './drawing-watch.ts';
import { nameOfPage, pausedPages } from './paused-pages.ts';
import { WhileNear } from './WhileNear.tsx';

function PausedPage({ onShow }: { onShow: () => void }) {
  const { t } = useTranslation();
  return (
    <div className="flex size-full min-h-28 flex-col items-center justify-center gap-3 p-6 text-center">
      <p className="text-muted max-w-sm text-balance">{t('foreign.pagePaused')}</p>
      <button
        type="button"
        className="bg-fill-1 hover:bg-fill-2 ring-line no-hasty-clicks rounded-md px-2.5 py-1 ring-1 ring-inset"
        onClick={onShow}
      >
        {t('common.show')}
      </button>
    </div>
  );
}

interface ForeignPageProps extends Pick<ComponentProps<'iframe'>, 'sandbox' | 'allow' | 'srcDoc' | 'className'> {
  title: string;
  /** What was supplied, without what we put around it. */
  text: string;
}

/** A page of a model or a file in a frame. One that brings the window's drawing to a standstill is taken away. */
export function ForeignPage({ text, className, ...frame }: ForeignPageProps) {
  const { drawing } = usePlatform();
  const name = useMemo(() => nameOfPage(text), [text]);
  const isPaused = useSyncExternalStore(pausedPages.subscribe, () => pausedPages.has(name));
  // React calls a ref again whenever its function changes. Kept the same between renders, this one
  // leaves the watch alone; another name or drawing hands the iframe over anew.
  const watch = useCallback(
    (element: HTMLIFrameElement) => drawingWatch.watch(element, { name, drawing }),
    [name, drawing],
  );
  if (isPaused) return <PausedPage onShow={() => pausedPages.show(name)} />;
  return (
    <WhileNear className={cn('size-full bg-[#fff]', className)}>
      <iframe ref={watch} {...frame} className="block size-full scheme-light" />
    </WhileNear>
  );
}
