import { listCanvasAssets } from '@velto/shared/air/storage/index';
import type { CanvasAssetInfo } from '@velto/shared/air/types';
import { canvasKey, type Place } from '../../air/host.ts';

/** Every window reads the whole list, so that the many files of one drop are told together. */
const TELL_DELAY_MS = 300;

/**
 * Gives a canvas's files after a change, and tells the windows soon. Each of hundreds that are dropped at once is
 * answered with the whole list: until the windows are told, one that was `added` is put into the last list, and not all
 * are read again.
 */
export function createAssetLists(tell: (place: Place, assets: CanvasAssetInfo[]) => void) {
  const untold = new Map<string, CanvasAssetInfo[]>();
  return (place: Place, added?: CanvasAssetInfo): CanvasAssetInfo[] => {
    const key = canvasKey(place);
    const known = untold.get(key);
    const assets =
      known && added
        ? // It may have been listed while it was being written.
          [added, ...known.filter(({ relativePath }) => relativePath !== added.relativePath)]
        : listCanvasAssets(place.workspace.rootPath, place.canvasId);
    untold.set(key, assets);
    const tellAll = () => {
      tell(place, untold.get(key) ?? []);
      untold.delete(key);
    };
    if (!known) setTimeout(tellAll, TELL_DELAY_MS).unref();
    return assets;
  };
}
