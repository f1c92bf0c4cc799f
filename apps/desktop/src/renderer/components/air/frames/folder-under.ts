import type { AirFolder } from '@velto/shared/air/spec';
import { FOLDER_SIZE, type Box } from '../plane/cards.ts';
import { centreOf, holds } from '../plane/geometry.ts';

/** The first folder whose middle a dragged card covers. */
export const folderUnder = (folders: readonly AirFolder[], card: Box | undefined): AirFolder | undefined =>
  card && folders.find((folder) => holds(card, centreOf({ ...folder, ...FOLDER_SIZE })));
