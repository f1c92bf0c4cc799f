/*
 * Styles Base UI's switch; the checked state stays with that library or the caller.
 */
import { Switch as Base } from '@base-ui/react/switch';
import { cn, type PartProps } from '@velto/ui';

/**
 * The thumb's travel follows from the sizes: 30 px track less 4 px padding less 14 px thumb leaves
 * 12 px, which is `translate-x-3`. Change them together.
 */
export function Switch({ className, ...props }: PartProps<typeof Base.Root>) {
  return (
    <Base.Root
      data-slot="switch"
      className={cn(
        'bg-line-strong data-checked:bg-foreground relative inline-flex h-[18px] w-[30px] shrink-0 rounded-full p-0.5',
        'transition-colors duration-150 data-disabled:cursor-not-allowed data-disabled:opacity-50',
        'after:absolute after:-inset-1 pointer-coarse:after:-inset-3 forced-colors:border',
        className,
      )}
      {...props}
    >
      <Base.Thumb className="bg-paper dark:data-unchecked:bg-muted size-3.5 rounded-full shadow-xs transition-[translate,background-color] duration-150 ease-out data-checked:translate-x-3 forced-colors:border" />
    </Base.Root>
  );
}
