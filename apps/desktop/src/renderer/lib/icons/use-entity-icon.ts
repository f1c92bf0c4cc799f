import type { ResolvedEntityIcon } from '@velto/shared/icons/constants';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import {
  FALLBACK_ICON,
  getCachedIconFile,
  getIconChangeCount,
  iconOfFile,
  iconOfSetting,
  loadIconFile,
  onIconsChanged,
  type EntityIconRequest,
} from './entity-icons.ts';
import { getForegroundColor } from './svg.ts';

const listeners = new Set<() => void>();
let observer: MutationObserver | undefined;
/** Remembered, since asking makes the browser compute the page's styles. */
let color: string | undefined;

function noteChange(): void {
  color = undefined;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  if (!observer) {
    color = undefined;
    observer = new MutationObserver(noteChange);
    // The mode is a class of the root; a theme is a style sheet.
    observer.observe(document.documentElement, { attributes: true });
    observer.observe(document.head, { childList: true, characterData: true, subtree: true });
  }
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    observer?.disconnect();
    observer = undefined;
  };
}

const useForegroundColor = (): string => useSyncExternalStore(subscribe, () => (color ??= getForegroundColor()));

/** A setting or a cached file shows in the first frame; while a file is read, the last one stays. */
export function useEntityIcon(request: EntityIconRequest): ResolvedEntityIcon {
  const { workspaceId, entityType, identifier, iconValue, iconPath, iconDir, iconFileName } = request;
  const changeCount = useSyncExternalStore(onIconsChanged, getIconChangeCount);
  const color = useForegroundColor();
  const [loaded, setLoaded] = useState(() => getCachedIconFile(request));
  useEffect(() => {
    let isCurrent = true;
    const wanted = { workspaceId, entityType, identifier, iconValue, iconPath, iconDir, iconFileName };
    void loadIconFile(wanted).then((file) => isCurrent && setLoaded(file));
    return () => {
      isCurrent = false;
    };
  }, [workspaceId, entityType, identifier, iconValue, iconPath, iconDir, iconFileName, changeCount]);
  const file = getCachedIconFile(request) ?? loaded;
  return useMemo(
    () => iconOfSetting(iconValue) ?? (file ? iconOfFile(file, color) : FALLBACK_ICON),
    [iconValue, file, color],
  );
}
