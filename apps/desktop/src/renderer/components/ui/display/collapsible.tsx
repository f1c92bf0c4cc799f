import { Collapsible as Base } from '@base-ui/react/collapsible';
import { cn, type PartProps, type TriggerElement } from '@velto/ui';
import type { ReactNode } from 'react';

/** For animations elsewhere that should move like these blocks: settled after 180 ms, without overshoot. */
export const springTransition = { type: 'spring', stiffness: 1400, damping: 75 } as const;

export const Collapsible = Base.Root;

export const CollapsibleTrigger = ({ children }: { children: TriggerElement }) => <Base.Trigger render={children} />;

export const CollapsibleContent = ({ className, ...props }: PartProps<typeof Base.Panel>) => (
  <Base.Panel
    className={cn(
      // Cut above and below only: shadows and focus rings reach beyond the sides.
      'h-(--collapsible-panel-height) overflow-y-clip transition-[height,opacity] duration-180 ease-out',
      'data-ending-style:h-0 data-ending-style:opacity-0 data-starting-style:h-0 data-starting-style:opacity-0',
      className,
    )}
    {...props}
  />
);

interface AnimatedCollapsibleContentProps {
  isOpen: boolean;
  children: ReactNode;
  className?: string;
}

/** For a block whose trigger stands elsewhere. */
export function AnimatedCollapsibleContent({ isOpen, children, className }: AnimatedCollapsibleContentProps) {
  return (
    <Collapsible open={isOpen}>
      <CollapsibleContent>
        <div className={className}>{children}</div>
      </CollapsibleContent>
    </Collapsible>
  );
}
