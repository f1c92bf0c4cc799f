import { useCallback, useEffect, useRef, useSyncExternalStore } from 'react';
import { getCurrentZone, onZoneChange, setCurrentZone, type FocusZoneId } from '../../actions/keybinding-context.ts';
import { useLatest } from '../use-latest.ts';

export type FocusIntent = 'keyboard' | 'click' | 'programmatic';

export interface FocusZoneOptions {
  intent?: FocusIntent;
  /** Whether the page's focus goes along; by default it does, but for a click. */
  moveFocus?: boolean;
}

export const ZONE_ORDER: readonly FocusZoneId[] = ['sidebar', 'navigator', 'chat'];

/** How each zone that is on the screen takes the page's focus. */
const zones = new Map<FocusZoneId, () => void>();
/** The last explicit change; a zone that the focus merely wandered into has none. */
let request: { zone: FocusZoneId; intent: FocusIntent; isMoving: boolean } | undefined;

export function registerZone(id: FocusZoneId, takeFocus: () => void): () => void {
  zones.set(id, takeFocus);
  return () => {
    if (zones.get(id) === takeFocus) zones.delete(id);
  };
}

/** Does nothing for a zone that isn't on the screen. */
export function focusZone(id: FocusZoneId, options: FocusZoneOptions = {}): void {
  const { intent = 'programmatic', moveFocus = intent !== 'click' } = options;
  const takeFocus = zones.get(id);
  if (!takeFocus) return;
  const own = { zone: id, intent, isMoving: moveFocus };
  request = own;
  setCurrentZone(id);
  if (!moveFocus) return;
  takeFocus();
  // Else a list would pull the focus again whenever its data changes.
  setTimeout(() => {
    own.isMoving = false;
    setCurrentZone(getCurrentZone());
  });
}

function neighbourZone(step: 1 | -1): FocusZoneId {
  const current = getCurrentZone();
  const index = current ? ZONE_ORDER.indexOf(current) + step : Math.min(step, 0);
  return ZONE_ORDER.at(index % ZONE_ORDER.length)!;
}

const stepZone = (step: 1 | -1): void => focusZone(neighbourZone(step), { intent: 'keyboard' });

export const hasNextZone = (): boolean => zones.has(neighbourZone(1));
export const focusNextZone = (): void => stepZone(1);
export const focusPreviousZone = (): void => stepZone(-1);
export const isZoneFocused = (id: FocusZoneId): boolean => getCurrentZone() === id;

interface ZoneOptions {
  zoneId: FocusZoneId;
  /** Of several panels that share a zone, only the enabled one is it. */
  enabled?: boolean;
  /** Focuses something inside, instead of the container. */
  focusFirst?: () => void;
}

interface UseFocusZoneOptions extends ZoneOptions {
  onFocus?: () => void;
  onBlur?: () => void;
}

/** Makes the region that gets this ref a zone. It is not drawn again when the focus comes or goes. */
export function useZoneRef<Container extends HTMLElement = HTMLDivElement>(options: ZoneOptions) {
  const { zoneId, enabled = true } = options;
  const latest = useLatest(options);
  const zoneRef = useRef<Container>(null);
  useEffect(() => {
    if (!enabled) return undefined;
    zoneRef.current?.setAttribute('data-focus-zone', zoneId);
    return registerZone(zoneId, () => {
      const { focusFirst } = latest();
      if (focusFirst) focusFirst();
      else zoneRef.current?.focus();
    });
  }, [zoneId, enabled, latest]);
  return zoneRef;
}

/** A zone that knows whether it has the focus. Only the zones that gain or lose it are drawn again. */
export function useFocusZone<Container extends HTMLElement = HTMLDivElement>(options: UseFocusZoneOptions) {
  const { zoneId, enabled = true } = options;
  const latest = useLatest(options);
  const zoneRef = useZoneRef<Container>(options);
  const isCurrent = () => enabled && isZoneFocused(zoneId);
  const ownRequest = () => (isCurrent() && request?.zone === zoneId ? request : undefined);
  const isFocused = useSyncExternalStore(onZoneChange, isCurrent);
  const intent = useSyncExternalStore(onZoneChange, () => ownRequest()?.intent ?? null);
  const shouldMoveDOMFocus = useSyncExternalStore(onZoneChange, () => ownRequest()?.isMoving ?? false);

  const wasFocused = useRef(isFocused);
  useEffect(() => {
    if (wasFocused.current !== isFocused) latest()[isFocused ? 'onFocus' : 'onBlur']?.();
    wasFocused.current = isFocused;
  }, [isFocused, latest]);
  const focus = useCallback((how?: FocusZoneOptions) => focusZone(zoneId, how), [zoneId]);
  return { zoneRef, isFocused, intent, shouldMoveDOMFocus, focus };
}

const focusIn = (zone: FocusZoneId, selector: string): void =>
  document.querySelector<HTMLElement>(`[data-focus-zone="${zone}"] ${selector}`)?.focus();

/** The row of the open session, or the first one when the list doesn't show it. */
const focusSessionList = (): void => focusIn('navigator', '[data-session-id][tabindex="0"]');
export const focusSidebar = (): void => focusZone('sidebar', { intent: 'keyboard' });

/** Whichever list is shown. */
export function focusNavigator(): void {
  if (zones.has('navigator')) focusZone('navigator', { intent: 'keyboard' });
  else focusSessionList();
}
