import type { Workspace } from '@velto/shared/config/types';

/** Where a file or folder of the workspace lies, also when the folder had something else under its name. */
export function placeInWorkspace({ rootPath, movedPlaces }: Workspace, name: string): string {
  const moved = movedPlaces?.find((place) => place.slice(place.indexOf('/') + 1) === name);
  return `${rootPath}/${moved ?? name}`;
}
