/*
 * Gathers the effects that run once per window and draw nothing: the unread badge, update
 * announcements, icon changes and performance measuring.
 */
import { useEffect } from 'react';
import { useUnreadBadge } from '../../hooks/desktop/use-unread-badge.ts';
import { useUpdateAnnouncement } from '../../hooks/desktop/use-update-checker.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { rendererPerf } from '../../lib/diagnostics/perf.ts';
import { followIconChanges } from '../../lib/icons/index.ts';

/** What a window follows once, whichever screen it shows. */
export function useDesktopFeatures(): void {
  useUnreadBadge();
  useUpdateAnnouncement();
  useEffect(() => followIconChanges(), []);
  useEffect(() => {
    // The answer goes to rendererPerf.init as its argument; if the question fails, init is not
    // called and nothing is reported.
    desktopApi()
      .isDebugMode()
      .then(rendererPerf.init, () => undefined);
  }, []);
}
