import { useCallback, useState } from 'react';

/** Without the item, or with it at the end when it was missing. */
export function toggled<Item>(items: Iterable<Item>, item: Item): Item[] {
  const next = new Set(items);
  if (!next.delete(item)) next.add(item);
  return [...next];
}

export function useToggledIds() {
  const [ids, setIds] = useState<ReadonlySet<string>>(() => new Set());
  return [ids, useCallback((id: string) => setIds((before) => new Set(toggled(before, id))), [])] as const;
}
