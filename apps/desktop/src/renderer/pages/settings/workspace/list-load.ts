interface ListState {
  isLoading: boolean;
  error?: string;
  refresh: () => unknown;
}

/** A list that is there stays on screen while it is read again, and with it a table's search and sort. */
export const loadOf = (items: readonly unknown[], { isLoading, error, refresh }: ListState) =>
  items.length > 0 ? [] : [{ isLoading, error, reload: refresh }];
