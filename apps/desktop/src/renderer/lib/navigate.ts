import type { Route } from '../../shared/routes.ts';
import type { PanelLaneId } from '../atoms/panel-stack.ts';

export { routes } from '../../shared/routes.ts';

export const NAVIGATE_EVENT = 'velto-agent-navigate';

export interface NavigateOptions {
  newPanel?: boolean;
  targetLaneId?: PanelLaneId;
  /** Shows a list without opening one of its items. */
  skipAutoSelect?: boolean;
  /** The route came as a link, which any program, page or model can write: the user is asked before it acts. */
  isFromLink?: boolean;
}

type NavigationRequest = NavigateOptions & { route: Route };

let held: NavigationRequest | undefined;

/** Navigates from anywhere. While the window is still starting, the last route waits for it. */
export function navigate(route: Route, options: NavigateOptions = {}): void {
  const detail = { route, ...options };
  held = detail;
  window.dispatchEvent(new CustomEvent(NAVIGATE_EVENT, { detail, bubbles: true }));
}

const covers = new Set<() => void>();

/** For what lies over the page without holding any input: it would hide where the user is led. */
export function closeOnNavigation(close: () => void): () => void {
  covers.add(close);
  return () => void covers.delete(close);
}

export function uncoverPage(): void {
  for (const close of covers) close();
}

export function onNavigate(listener: (route: Route, options: NavigateOptions) => void): () => void {
  const deliver = ({ route, ...options }: NavigationRequest) => {
    held = undefined;
    listener(route, options);
  };
  const receive = (event: Event) => deliver((event as CustomEvent<NavigationRequest>).detail);
  window.addEventListener(NAVIGATE_EVENT, receive);
  if (held) deliver(held);
  return () => window.removeEventListener(NAVIGATE_EVENT, receive);
}
