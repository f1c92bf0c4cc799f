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
import { useForegroundColor } from './use-foreground-color.ts';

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
