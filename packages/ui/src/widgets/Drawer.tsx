/*
 * Builds a panel that slides in from one edge of the window, out of the parts of a modal dialog.
 * `Drawer` holds the open state and names the edge, which reaches `DrawerContent` through a
 * context; the trigger, title and close button find their dialog by standing inside it. The
 * content is drawn in a portal over a dimmed backdrop, and a transform moves it in and out.
 */
import { Dialog } from '@base-ui/react/dialog';
import { createContext, useContext, type ComponentProps, type ReactElement, type ReactNode } from 'react';
import { cn } from '../cn.ts';
import { giveBackFocus } from '../focus.ts';

type Direction = 'top' | 'bottom' | 'left' | 'right';
const DirectionContext = createContext<Direction>('bottom');

interface DrawerProps {
  /**
   * Left out, the dialog keeps the state itself. Once given, the caller has to follow
   * `onOpenChange`, or the drawer stays as it is.
   */
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  direction?: Direction;
  children: ReactNode;
}

export function Drawer({ open, onOpenChange, direction = 'bottom', children }: DrawerProps) {
  return (
    <DirectionContext value={direction}>
      <Dialog.Root open={open} onOpenChange={(next) => onOpenChange?.(next)}>
        {children}
      </Dialog.Root>
    </DirectionContext>
  );
}

/**
 * The child becomes the trigger itself, with no button around it, so it must pass the props it is
 * given on to its element.
 */
export function DrawerTrigger({ children }: { children: ReactElement<Record<string, unknown>> }) {
  return <Dialog.Trigger render={children} />;
}

/**
 * While opening starts and while closing ends, the panel is shifted by its own full size past its
 * edge; the transition of the popup does the rest. A new direction needs both shifts, with the
 * same sign.
 */
const EDGES: Record<Direction, string> = {
  top: 'inset-x-0 top-0 max-h-[80%] rounded-b-xl data-[ending-style]:-translate-y-full data-[starting-style]:-translate-y-full',
  bottom:
    'inset-x-0 bottom-0 max-h-[80%] rounded-t-xl pb-[env(safe-area-inset-bottom)] data-[ending-style]:translate-y-full data-[starting-style]:translate-y-full',
  left: 'inset-y-0 left-0 w-3/4 max-w-96 data-[ending-style]:-translate-x-full data-[starting-style]:-translate-x-full',
  right: 'inset-y-0 right-0 w-3/4 max-w-96 data-[ending-style]:translate-x-full data-[starting-style]:translate-x-full',
};

/**
 * Must stand inside `Drawer`. `forceRender` keeps the backdrop for a drawer opened from another
 * dialog, where the library would leave it out.
 */
export function DrawerContent({ className, children }: { className?: string; children: ReactNode }) {
  const direction = useContext(DirectionContext);
  return (
    <Dialog.Portal>
      <Dialog.Backdrop
        forceRender
        className="fixed inset-0 z-[400] bg-[rgb(0_0_0/0.28)] transition-opacity duration-200 data-[ending-style]:opacity-0 data-[starting-style]:opacity-0"
      />
      <Dialog.Popup
        data-slot="drawer-content"
        finalFocus={giveBackFocus}
        className={cn(
          'bg-popover ring-line-strong fixed z-[400] flex flex-col overflow-y-auto shadow-lg ring-1 transition-transform duration-250 ease-out outline-none',
          EDGES[direction],
          className,
        )}
      >
        {children}
      </Dialog.Popup>
    </Dialog.Portal>
  );
}

export function DrawerHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('px-5 pt-5 pb-2', className)} {...props} />;
}

/**
 * The library names the dialog for screen readers by this title, which a plain heading would not
 * do.
 */
export function DrawerTitle({ className, children }: { className?: string; children: ReactNode }) {
  return <Dialog.Title className={cn('text-base font-semibold', className)}>{children}</Dialog.Title>;
}

export function DrawerDescription({ className, children }: { className?: string; children: ReactNode }) {
  return <Dialog.Description className={cn('text-muted mt-0.5', className)}>{children}</Dialog.Description>;
}

/**
 * The automatic margin pushes it to the lower end when the content is shorter than the panel.
 */
export function DrawerFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('mt-auto flex flex-col gap-2 p-5', className)} {...props} />;
}

export function DrawerClose({ children }: { children: ReactElement<Record<string, unknown>> }) {
  return <Dialog.Close render={children} />;
}
