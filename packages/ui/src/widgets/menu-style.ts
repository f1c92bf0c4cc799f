/*
 * Holds the class strings that give menus one look: the panel, its separators and labels, and the
 * rows.
 */
import { cn } from '../cn.ts';
import { FLOATING_SURFACE } from './surface.ts';

/**
 * The size limits read CSS variables that have to be set on the panel or above it; the width stops
 * at 380px.
 */
export const MENU_SURFACE = `${FLOATING_SURFACE} max-h-(--available-height) max-w-[min(380px,var(--available-width))] overflow-y-auto p-1 text-base`;
export const MENU_SEPARATOR = 'bg-line mx-2 my-1 h-px';
export const MENU_LABEL = 'text-faint px-2 pt-1.5 pb-1 text-xs font-medium select-none';

export const menuItemClass = (variant: 'default' | 'destructive' = 'default'): string =>
  cn(
    'flex min-h-7 items-center gap-2 rounded-sm px-2 py-1 whitespace-nowrap outline-none select-none pointer-coarse:min-h-10',
    'data-[highlighted]:bg-fill-2 data-[popup-open]:bg-fill-2 data-[disabled]:opacity-45',
    '[&>svg:first-child]:size-3.5 [&>svg:first-child]:shrink-0 [&>svg.lucide:first-child]:opacity-70',
    variant === 'destructive' && 'text-destructive-ink data-[highlighted]:bg-destructive/10',
  );
