import { Tooltip as Base } from '@base-ui/react/tooltip';
import { useRef, type ReactElement, type ReactNode } from 'react';
import { cn } from '../cn.ts';

export const TooltipProvider = Base.Provider;

/** The pointer passes through its text. Otherwise a click into the field that it covers would be lost. */
export function Tooltip({ disabled, children }: { disabled?: boolean; children: ReactNode }) {
  const actions = useRef<Base.Root.Actions>(null);
  /** Escape means the dialog, or whatever else the button is in, which would never hear of it. */
  const passEscapeOn = (_: boolean, details: Base.Root.ChangeEventDetails) => {
    if (details.reason !== 'escape-key') return;
    details.cancel();
    details.allowPropagation();
    actions.current?.close();
  };
  return (
    <Base.Root disabled={disabled} disableHoverablePopup actionsRef={actions} onOpenChange={passEscapeOn}>
      {children}
    </Base.Root>
  );
}

export function TooltipTrigger({ children }: { children: ReactElement<Record<string, unknown>> }) {
  return <Base.Trigger render={children} />;
}

interface TooltipContentProps {
  children: ReactNode;
  side?: 'top' | 'right' | 'bottom' | 'left';
  className?: string;
}

export function TooltipContent({ children, side = 'top', className }: TooltipContentProps) {
  return (
    <Base.Portal>
      <Base.Positioner side={side} sideOffset={6} collisionPadding={8} className="z-[700]">
        <Base.Popup
          className={cn(
            'bg-foreground text-background flex max-w-72 items-center gap-2 rounded-sm px-2 py-1 text-sm shadow-sm',
            className,
          )}
        >
          {children}
        </Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  );
}

interface HintProps {
  label: ReactNode;
  hotkey?: string;
  disabled?: boolean;
  side?: TooltipContentProps['side'];
  children: ReactElement<Record<string, unknown>>;
}

/** A control with a tooltip, in one element. */
export function Hint({ label, hotkey, disabled, side, children }: HintProps) {
  return (
    <Tooltip disabled={disabled}>
      <TooltipTrigger>{children}</TooltipTrigger>
      <TooltipContent side={side}>
        {label}
        {hotkey && <kbd className="font-sans opacity-60">{hotkey}</kbd>}
      </TooltipContent>
    </Tooltip>
  );
}
