/*
 * Holds what the pickers of the compact layout share: a titled drawer with a scrolling body, a
 * filter field, and the classes of a row. Neither component keeps state. The caller owns `open`
 * and the filter's `value` and must feed back what the callbacks report, or the drawer and the
 * field do not change.
 */
import { Drawer, DrawerContent, DrawerHeader, DrawerTitle, DrawerTrigger, type TriggerElement } from '@velto/ui';
import { Search } from 'lucide-react';
import type { ReactNode } from 'react';

/**
 * `min-w-0` lets a long path inside the row truncate instead of widening the drawer.
 */
export const DRAWER_ROW =
  'hover:bg-fill-2 flex min-h-11 w-full min-w-0 items-center gap-3 rounded-md px-3 py-1.5 text-left disabled:pointer-events-none disabled:opacity-45 [&>svg]:size-4 [&>svg]:shrink-0';

interface PickerDrawerProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  trigger: TriggerElement;
  title: string;
  children: ReactNode;
}

/** A selector of the compact layout: a sheet, which no narrow panel can clip. */
export function PickerDrawer({ open, onOpenChange, trigger, title, children }: PickerDrawerProps) {
  return (
    <Drawer open={open} onOpenChange={onOpenChange}>
      <DrawerTrigger>{trigger}</DrawerTrigger>
      <DrawerContent>
        <DrawerHeader>
          <DrawerTitle>{title}</DrawerTitle>
        </DrawerHeader>
        <div className="max-h-[55vh] overflow-y-auto px-2 pb-3">{children}</div>
      </DrawerContent>
    </Drawer>
  );
}

interface FilterFieldProps {
  value: string;
  onChange: (value: string) => void;
  placeholder: string;
}

/**
 * The placeholder is also the accessible name, because the label around the input holds an icon
 * and no text.
 */
export function FilterField({ value, onChange, placeholder }: FilterFieldProps) {
  return (
    <label className="border-line mb-1 flex items-center gap-2 border-b px-2.5">
      <Search className="text-faint size-3.5 shrink-0" />
      <input
        value={value}
        aria-label={placeholder}
        placeholder={placeholder}
        className="placeholder:text-faint h-9 w-full outline-none"
        onChange={({ target }) => onChange(target.value)}
      />
    </label>
  );
}
