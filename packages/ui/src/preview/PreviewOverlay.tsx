/*
 * Frames a preview as a header above a scrolling region, either in a dialog over the window or
 * embedded as a section that fills its parent. Both ways share the same content. Whether it is
 * open belongs to the caller: the close button only calls onClose, and the frame goes once isOpen
 * turns false. The region takes its accessible name from the title through a shared id.
 */
import { Dialog } from '@base-ui/react/dialog';
import { useId, useRef, type ReactNode } from 'react';
import { cn } from '../cn.ts';
import { giveBackFocus } from '../focus.ts';
import { FLOATING_SURFACE, POPUP_LAYER } from '../widgets/surface.ts';
import { PreviewHeader } from './PreviewHeader.tsx';
import { ViewerBoundary } from './viewers/Loaded.tsx';

export interface PreviewOverlayProps {
  isOpen: boolean;
  onClose: () => void;
  title: ReactNode;
  /** Stand behind the title. */
  badges?: ReactNode;
  /** Stand before the close button. */
  actions?: ReactNode;
  /** Fills its parent instead of floating over the window. */
  embedded?: boolean;
  className?: string;
  children: ReactNode;
}

/** The frame of everything that is opened for a closer look. */
export function PreviewOverlay(props: PreviewOverlayProps) {
  const { isOpen, onClose, title, badges, actions, embedded, className, children } = props;
  const titleId = useId();
  const view = useRef<HTMLDivElement>(null);
  // Has to stand after the hooks, which must run in the same order on every render. While closed
  // nothing stays mounted, so the children lose their state.
  if (!isOpen) return null;
  // Dialog.Title needs the dialog's root around it, which is absent when embedded, so a plain
  // heading takes its place.
  const Title = embedded ? 'h2' : Dialog.Title;
  const content = (
    <>
      <PreviewHeader actions={actions} onClose={onClose}>
        <Title id={titleId} className="min-w-0 truncate text-[15px] font-semibold">
          {title}
        </Title>
        {badges}
      </PreviewHeader>
      <div
        ref={view}
        role="region"
        aria-labelledby={titleId}
        tabIndex={0}
        className="min-h-0 flex-1 overflow-auto outline-offset-[-2px]"
      >
        <ViewerBoundary>{children}</ViewerBoundary>
      </div>
    </>
  );
  if (embedded) return <section className={cn('bg-paper flex size-full flex-col', className)}>{content}</section>;
  // Open for as long as it is mounted, since isOpen is settled above. A dismissal such as Escape
  // only calls onClose; if the caller leaves isOpen true, the dialog stays.
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Backdrop
          forceRender
          className={cn(POPUP_LAYER, 'fixed inset-0 bg-[rgb(0_0_0/0.24)] dark:bg-[rgb(0_0_0/0.5)]')}
        />
        <Dialog.Popup
          data-slot="dialog-content"
          // The page keys and arrows read on at once.
          initialFocus={view}
          finalFocus={giveBackFocus}
          className={cn(
            FLOATING_SURFACE,
            POPUP_LAYER,
            'fixed top-1/2 left-1/2 flex max-h-[calc(100%-48px)] w-[calc(100%-32px)] max-w-[960px] -translate-1/2 flex-col overflow-hidden rounded-xl',
            className,
          )}
        >
          {content}
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
