export const AirTrash = () => null;
