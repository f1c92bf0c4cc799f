import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useCallback, useRef, useState } from 'react';
import { desktopApi, type DesktopApi } from '../../lib/desktop-api.ts';

export type Listing = Awaited<ReturnType<DesktopApi['listServerDirectory']>>;

/** A quick refusal that saves a request; the server has stricter rules of its own. */
export function isWrongPlatformPath(path: string, serverPath: string | undefined): boolean {
  if (!serverPath) return false;
  return serverPath.startsWith('/') ? /^(?:[a-z]:[\\/]|\\\\)/i.test(path) : path.startsWith('/');
}

export function listStartFolder(initialPath?: string): Promise<Listing> {
  const list = (path: string) => desktopApi().listServerDirectory(path);
  if (initialPath) return list(initialPath);
  return desktopApi()
    .getServerHomeDir()
    .then(list)
    .catch(() => list('~'))
    .catch(() => list('/'));
}

/**
 * The folder last asked for wins, however slow the one before it is. After a failure the last listing stays. `follow`
 * answers the listing if it is shown.
 */
export function useServerListing(onListed: (listing: Listing) => void) {
  const [state, setState] = useState<{ listing?: Listing; isLoading: boolean; error?: string }>({ isLoading: false });
  const latest = useRef<Promise<Listing>>(null);
  const follow = useCallback(
    async (request: Promise<Listing>): Promise<Listing | undefined> => {
      latest.current = request;
      setState(({ listing }) => ({ listing, isLoading: true }));
      try {
        const listing = await request;
        if (latest.current !== request) return undefined;
        setState({ listing, isLoading: false });
        onListed(listing);
        return listing;
      } catch (failure) {
        if (latest.current === request)
          setState(({ listing }) => ({ listing, isLoading: false, error: describeFailure(failure) }));
        return undefined;
      }
    },
    [onListed],
  );
  const refuse = (error: string) => setState((known) => ({ ...known, error }));
  return { ...state, follow, refuse };
}
