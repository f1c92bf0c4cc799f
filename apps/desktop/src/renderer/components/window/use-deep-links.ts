import { useEffect } from 'react';
import { toQueryString, type Route } from '../../../shared/routes.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate } from '../../lib/navigate.ts';

export interface DeepLinkNavigation {
  view?: string;
  action?: string;
  actionParams?: Record<string, string>;
}

/** A link of the outside world as the route it stands for. */
export function toRoute({ view, action, actionParams = {} }: DeepLinkNavigation): Route | undefined {
  if (view) return view;
  if (!action) return undefined;
  const { id, ...params } = actionParams;
  return `action/${action}${id ? `/${id}` : ''}${toQueryString(Object.entries(params))}`;
}

/** Listens from the first moment: a link may come while the sessions are still being listed. */
export function useDeepLinks(): void {
  useEffect(
    () =>
      desktopApi().onDeepLinkNavigate((link) => {
        const route = toRoute(link);
        if (route) navigate(route, { isFromLink: true });
      }),
    [],
  );
}
