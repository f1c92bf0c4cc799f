import { Combobox } from '@base-ui/react/combobox';
import { Search } from 'lucide-react';

/** The field above a combobox's list. */
export const ComboboxSearch = ({ label }: { label?: string }) => (
  <div className="border-line flex shrink-0 items-center gap-2 border-b px-3">
    <Search className="text-faint size-3.5 shrink-0" />
    <Combobox.Input aria-label={label} placeholder={label} className="placeholder:text-faint h-9 w-full outline-none" />
  </div>
);
