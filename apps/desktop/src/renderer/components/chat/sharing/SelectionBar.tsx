/*
 * Draws the bar that counts the picked turns, with buttons to cancel and to share. While mounted
 * it is registered as a dismissible layer, so closing that layer cancels the selection just as the
 * button does.
 */
import { useRegisterDismissibleLayer } from '@velto/ui';
import { useId, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../ui/button.tsx';

interface SelectionBarProps {
  count: number;
  onShare: () => Promise<void>;
  onCancel: () => void;
}

export function SelectionBar({ count, onShare, onCancel }: SelectionBarProps) {
  const { t } = useTranslation();
  const id = useId();
  const [isSharing, setSharing] = useState(false);
  // The layer object stays the same only while `onCancel` does, so callers should pass a stable
  // function.
  useRegisterDismissibleLayer(useMemo(() => ({ id, type: 'custom', close: onCancel }), [id, onCancel]));
  const share = () => {
    setSharing(true);
    // Cleared after a failure too, or the button would stay disabled.
    void onShare().finally(() => setSharing(false));
  };
  return (
    <div className="bg-fill-1 ring-line mb-1 flex items-center gap-2 rounded-lg py-1.5 pr-1.5 pl-3 ring-1 ring-inset">
      <span role="status" className="text-muted tabular flex-1 truncate">
        {t('chat.selectedTurns', { number: count })}
      </span>
      <Button size="sm" variant="ghost" onClick={onCancel}>
        {t('common.cancel')}
      </Button>
      <Button size="sm" disabled={count === 0 || isSharing} onClick={share}>
        {t('chat.shareSelection')}
      </Button>
    </div>
  );
}
