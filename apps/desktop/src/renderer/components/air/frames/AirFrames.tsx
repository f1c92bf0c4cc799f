export const AirFrames = () => null;
