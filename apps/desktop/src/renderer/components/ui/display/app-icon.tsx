/*
 * Draws the application's icon as a square picture that can't be dragged.
 */
import iconUrl from '../../../../../resources/icon.svg';

export const VeltoAppIcon = ({ size = 64, className }: { size?: number; className?: string }) => (
  <img src={iconUrl} alt="Velto" width={size} height={size} draggable={false} className={className} />
);
