import { useTranslation } from 'react-i18next';
import { BrowserStatusBar } from '../../browser/BrowserStatusBar.tsx';

/** Covers the toolbar with what matters more at the moment. */
export function ToolbarStatusSlot({
  showEscapeOverlay,
  sessionId,
}: {
  showEscapeOverlay: boolean;
  sessionId?: string;
}) {
  const { t } = useTranslation();
  if (!showEscapeOverlay) return sessionId ? <BrowserStatusBar sessionId={sessionId} /> : null;
  return (
    <div role="status" className="bg-input absolute inset-0 animate-[fade-in_0.15s] overflow-hidden rounded-b-xl">
      <p className="bg-info/10 text-info-ink grid h-full place-items-center font-medium">
        {t('toolbar.escapeToInterrupt')}
      </p>
    </div>
  );
}
