export const AirFolderPill = () => null;
