import { takeFocus } from '@velto/ui/focus';
import type { RefObject } from 'react';
import { useZoneRef } from '../../lib/focus/focus-zones.ts';

/** Makes a list of files the zone between the sidebar and the page. Its keys begin at the file that the page shows. */
export function useFilesZone(): RefObject<HTMLDivElement | null> {
  const focusFirst = (): void => {
    const find = (selector: string) => zoneRef.current?.querySelector<HTMLElement>(`[data-slot=files] ${selector}`);
    takeFocus(find('[aria-current=true]') ?? find('button'));
  };
  const zoneRef = useZoneRef({ zoneId: 'navigator', focusFirst });
  return zoneRef;
}
