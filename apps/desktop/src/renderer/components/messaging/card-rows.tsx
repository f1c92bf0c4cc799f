import { cn } from '@velto/ui';
import { ChevronRight, type LucideIcon } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '../ui/display/collapsible.tsx';

interface RowText {
  icon?: ReactNode;
  title: ReactNode;
  subtitle?: ReactNode;
}

export const CardSeparator = () => <div className="bg-line mx-4 h-px" />;

export const SubRowIcon = ({ icon: Icon }: { icon: LucideIcon }) => (
  <Icon className="text-muted size-4" strokeWidth={1.5} />
);

/** The icon column is kept without an icon too, so that all names of a card line up. */
function RowLabel({ icon, title, subtitle }: RowText) {
  return (
    <span className="flex min-w-0 flex-[1_1_11rem] items-center gap-3 text-left">
      <span className="grid w-[22px] shrink-0 place-items-center">{icon}</span>
      <span className="min-w-0">
        <span className="block truncate font-medium">{title}</span>
        {subtitle && <span className="text-muted line-clamp-3 text-sm wrap-anywhere">{subtitle}</span>}
      </span>
    </span>
  );
}

/** A row of a platform's card. Its controls move to a line of their own where they don't fit. */
export function CardRow({ children, className, ...text }: RowText & { children?: ReactNode; className?: string }) {
  return (
    <div className={cn('flex flex-wrap items-center gap-x-3 gap-y-1.5 px-4 py-2.5', className)}>
      <RowLabel {...text} />
      {children && <div className="ml-auto flex flex-wrap items-center justify-end gap-1">{children}</div>}
    </div>
  );
}

export const CardNote = ({ children }: { children: ReactNode }) => (
  <p className="text-muted py-2.5 pr-4 pl-[50px] text-sm">{children}</p>
);

/** `startsOpen` counts when the row is first drawn; from then on only the user opens and closes it. */
export function FoldingRow({ startsOpen, children, ...text }: RowText & { startsOpen: boolean; children: ReactNode }) {
  const [isOpen, setOpen] = useState(startsOpen);
  return (
    <Collapsible open={isOpen} onOpenChange={setOpen}>
      <CollapsibleTrigger>
        <button type="button" className="hover:bg-fill-1 flex w-full items-center gap-3 px-4 py-2.5 -outline-offset-2">
          <RowLabel {...text} />
          <ChevronRight className={cn('text-faint mr-2 size-4 shrink-0 transition-transform', isOpen && 'rotate-90')} />
        </button>
      </CollapsibleTrigger>
      <CollapsibleContent>{children}</CollapsibleContent>
    </Collapsible>
  );
}
