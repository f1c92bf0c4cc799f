import { useAction } from '../../actions/registry.tsx';

interface Selection {
  isMultiSelectActive: boolean;
  selectAll: () => void;
  clear: () => void;
}

/** Select all and Escape, for the list that fills the navigator. */
export function useSelectionKeys({ isMultiSelectActive, selectAll, clear }: Selection): void {
  useAction('navigator.selectAll', selectAll);
  useAction('navigator.clearSelection', clear, { enabled: () => isMultiSelectActive });
}
