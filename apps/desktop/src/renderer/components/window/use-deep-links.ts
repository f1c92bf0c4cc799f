import type { DeepLinkNavigation } from '@velto/shared/protocol/host';
import { useEffect } from 'react';
import { toQueryString, type Route } from '../../../shared/routes.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate } from '../../lib/navigate.ts';
import { mayLeaveScreen } from '../ui/leave-page.ts';

/** A link of the outside world as the route it stands for. */
function toRoute({ view, action, actionParams = {} }: DeepLinkNavigation): Route | undefined {
  if (view) return view;
  if (!action) return undefined;
  const { id, ...params } = actionParams;
  return `action/${action}${id ? `/${id}` : ''}${toQueryString(Object.entries(params))}`;
}

const earlyLinks: DeepLinkNavigation[] = [];
let stopKeeping: (() => void) | undefined;

/** The link that started the application comes when the page has loaded, which may be before anything is drawn. */
export function keepEarlyLinks(): void {
  stopKeeping = desktopApi()?.onDeepLinkNavigate((link) => void earlyLinks.push(link));
}

/** The other actions leave the screen as it is. */
const leadsElsewhere = ({ view, action }: DeepLinkNavigation): boolean => Boolean(view) || action === 'new-session';

async function follow(link: DeepLinkNavigation): Promise<void> {
  const route = toRoute(link);
  if (!route || (leadsElsewhere(link) && !(await mayLeaveScreen()))) return;
  navigate(route, { isFromLink: true });
}

/** Listens from the first moment: a link may come while the sessions are still being listed. */
export function useDeepLinks(): void {
  useEffect(() => {
    stopKeeping?.();
    stopKeeping = undefined;
    for (const link of earlyLinks.splice(0)) void follow(link);
    return desktopApi().onDeepLinkNavigate((link) => void follow(link));
  }, []);
}
