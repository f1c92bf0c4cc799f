export const AirSelectionBar = () => null;
