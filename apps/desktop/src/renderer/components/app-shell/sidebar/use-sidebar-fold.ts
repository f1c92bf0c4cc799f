import { useCallback, useState } from 'react';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { useIsNarrowerThan } from '../../../lib/use-window-width.ts';
import { PANEL_MIN_WIDTH } from '../panels/panel-constants.ts';

/**
 * The sidebar is the first to give way to a chat that lacks room. Folded, it opens above the list, until the user has
 * gone somewhere.
 */
export function useSidebarFold(columnsWidth: number, isCompact: boolean) {
  const isFolded = useIsNarrowerThan(columnsWidth + PANEL_MIN_WIDTH) || isCompact;
  const place = JSON.stringify(useNavigation().navigationState);
  const [openedAt, setOpenedAt] = useState<string | null>(null);
  if (openedAt !== null && (openedAt !== place || !isFolded)) setOpenedAt(null);
  const isFloating = openedAt !== null;
  const close = useCallback(() => setOpenedAt(null), []);
  return { isFolded, isFloating, close, toggle: () => setOpenedAt(isFloating ? null : place) };
}
