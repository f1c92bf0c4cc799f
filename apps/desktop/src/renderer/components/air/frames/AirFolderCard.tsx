import type { AirFolder } from '@velto/shared/air/spec';

export const AirFolderCard = ({ folder }: { folder: AirFolder }) => folder.name;
