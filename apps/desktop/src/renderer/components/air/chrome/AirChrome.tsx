import { IconButton } from '@velto/ui';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';

export interface AirChromeProps {
  canClose: boolean;
  onClose: () => void;
}

/** What stands around the plane. The bar at the top has 56 pixels; the toolbar stands at the middle of the lower edge. */
export function AirChrome({ canClose, onClose }: AirChromeProps) {
  const { t } = useTranslation();
  if (!canClose) return null;
  return (
    <IconButton label={t('common.close')} side="bottom" className="absolute top-3 right-3" onClick={onClose}>
      <X />
    </IconButton>
  );
}

/** Stands in the plane's toolbar, after "New chat" and "Block". */
export const ToolbarExtras = () => null;
