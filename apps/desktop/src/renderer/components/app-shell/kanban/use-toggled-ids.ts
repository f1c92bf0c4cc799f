/*
 * Adds an id to a set, or removes it if present, always returning a new collection.
 */
import { useCallback, useState } from 'react';

export const toggled = (ids: Iterable<string>, id: string): string[] => {
  const next = new Set(ids);
  // delete returns false when the id wasn't there.
  if (!next.delete(id)) next.add(id);
  return [...next];
};

export function useToggledIds(initial: Iterable<string> = []) {
  const [ids, setIds] = useState<ReadonlySet<string>>(() => new Set(initial));
  return [ids, useCallback((id: string) => setIds((before) => new Set(toggled(before, id))), [])] as const;
}
