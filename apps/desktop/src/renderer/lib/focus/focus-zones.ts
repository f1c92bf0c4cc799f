import { takeFocus } from '@velto/ui/focus';
import { useCallback, useEffect, useRef, useSyncExternalStore } from 'react';
import { flushSync } from 'react-dom';
import { getCurrentZone, onZoneChange, setCurrentZone, type FocusZoneId } from '../../actions/keybinding-context.ts';
import { useLatest } from '../use-latest.ts';
import { isInReach } from './overlays.ts';
import { stopsIn } from './stops.ts';

export type FocusIntent = 'keyboard' | 'click' | 'programmatic';

export interface FocusZoneOptions {
  intent?: FocusIntent;
  /** Whether the page's focus goes along; by default it does, but for a click. */
  moveFocus?: boolean;
  isFromStart?: boolean;
}

export const ZONE_ORDER: readonly FocusZoneId[] = ['sidebar', 'navigator', 'chat'];

/** From the start, as Tab does, or at what is used most. */
type TakeFocus = (isFromStart: boolean) => void;

/** How each zone that is on the screen takes the page's focus. */
const zones = new Map<FocusZoneId, TakeFocus>();
/** The last explicit change; a zone that the focus merely wandered into has none. */
let request: { zone: FocusZoneId; intent: FocusIntent; isMoving: boolean } | undefined;

export function registerZone(id: FocusZoneId, enter: TakeFocus): () => void {
  zones.set(id, enter);
  return () => {
    if (zones.get(id) === enter) zones.delete(id);
  };
}

let uncover: ((id: FocusZoneId) => void) | undefined;

/** For the frame of the window, which can open a column that is folded away. */
export function onZoneWanted(open: (id: FocusZoneId) => void): () => void {
  uncover = open;
  return () => {
    if (uncover === open) uncover = undefined;
  };
}

export const isZoneInView = (id: FocusZoneId): boolean =>
  [...document.querySelectorAll(`[data-focus-zone="${id}"]`)].some(isInReach);

const MOST_FRAMES = 60;

/** Waits for a list that is still being loaded. Answers how to give it up. */
export function whenInView(id: FocusZoneId, then: () => void): () => void {
  let frame: number;
  const look = (frames: number) => {
    if (isZoneInView(id)) then();
    else if (frames > 0) frame = requestAnimationFrame(() => look(frames - 1));
  };
  look(MOST_FRAMES);
  return () => cancelAnimationFrame(frame);
}

/** Opens the zone if need be. */
export function bringIntoView(id: FocusZoneId, then: () => void): void {
  if (!isZoneInView(id)) flushSync(() => uncover?.(id));
  whenInView(id, then);
}

/** A zone that isn't on the screen is opened first, if the window can. */
export function focusZone(id: FocusZoneId, options: FocusZoneOptions = {}): void {
  const { intent = 'programmatic', moveFocus = intent !== 'click', isFromStart = false } = options;
  if (moveFocus && uncover && !isZoneInView(id))
    return bringIntoView(id, () => enterZone(id, { intent, moveFocus, isFromStart }));
  enterZone(id, { intent, moveFocus, isFromStart });
}

function enterZone(id: FocusZoneId, { intent, moveFocus, isFromStart }: Required<FocusZoneOptions>): void {
  const enter = zones.get(id);
  if (!enter) return;
  const own = { zone: id, intent, isMoving: moveFocus };
  request = own;
  setCurrentZone(id);
  if (!moveFocus) return;
  enter(isFromStart);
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

const stepZone = (step: 1 | -1): void => focusZone(neighbourZone(step), { intent: 'keyboard', isFromStart: true });

export const hasNextZone = (): boolean => zones.has(neighbourZone(1));
export const focusNextZone = (): void => stepZone(1);
export const focusPreviousZone = (): void => stepZone(-1);
export const isZoneFocused = (id: FocusZoneId): boolean => getCurrentZone() === id;

interface ZoneOptions {
  zoneId: FocusZoneId;
  /** Of several panels that share a zone, only the enabled one is it. */
  enabled?: boolean;
  /** Focuses something inside, instead of the container. */
  focusFirst?: TakeFocus;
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
    return registerZone(zoneId, (isFromStart) => {
      const { focusFirst } = latest();
      const zone = zoneRef.current;
      if (focusFirst) focusFirst(isFromStart);
      else zone?.focus();
      if (!zone || zone.contains(document.activeElement)) return;
      // An empty list has no row, but buttons for its first one. That below it goes whenever the list is read again.
      const stops = stopsIn(zone);
      takeFocus(stops.findLast((stop) => !stop.closest('[data-slot=empty]')) ?? stops.at(-1));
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

export const focusSidebar = (): void => focusZone('sidebar', { intent: 'keyboard' });

/** Whichever list is shown. */
export const focusNavigator = (): void => focusZone('navigator', { intent: 'keyboard' });
