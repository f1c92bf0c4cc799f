/*
 * Styles the Base UI tabs as a row of segments with panels below. `Tabs` holds the chosen value; a
 * trigger and a panel belong together when they carry the same `value`.
 */
import { Tabs as Base } from '@base-ui/react/tabs';
import { cn, type PartProps } from '@velto/ui';

export const Tabs = Base.Root;

/**
 * With `activateOnFocus`, the arrow keys switch the panel as they move, without Enter.
 */
export function TabsList({ className, ...props }: PartProps<typeof Base.List>) {
  return (
    <Base.List
      data-slot="tabs-list"
      activateOnFocus
      className={cn('bg-fill-2 inline-flex h-[30px] max-w-full items-stretch rounded-md p-0.5', className)}
      {...props}
    />
  );
}

/**
 * Base UI sets `data-active` on the chosen tab, and the classes lift it off the ground by that
 * alone.
 */
export function TabsTrigger({ className, ...props }: PartProps<typeof Base.Tab>) {
  return (
    <Base.Tab
      data-slot="tabs-trigger"
      className={cn(
        'text-muted hover:text-foreground inline-flex items-center justify-center gap-1.5 rounded-sm px-2.5 font-medium whitespace-nowrap select-none',
        'data-active:bg-paper dark:data-active:bg-fill-3 data-active:text-foreground transition-colors duration-100 data-active:shadow-xs',
        'data-disabled:pointer-events-none data-disabled:opacity-50 [&>svg]:size-3.5',
        className,
      )}
      {...props}
    />
  );
}

export function TabsContent({ className, ...props }: PartProps<typeof Base.Panel>) {
  return <Base.Panel data-slot="tabs-content" className={cn('mt-3 rounded-sm', className)} {...props} />;
}
