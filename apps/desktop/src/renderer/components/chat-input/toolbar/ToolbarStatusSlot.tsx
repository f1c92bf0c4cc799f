import { useTranslation } from 'react-i18next';

/** Covers the toolbar with what matters more at the moment. */
export function ToolbarStatusSlot({ showEscapeOverlay }: { showEscapeOverlay: boolean }) {
  const { t } = useTranslation();
  if (!showEscapeOverlay) return null;
  return (
    <div role="status" className="bg-input absolute inset-0 animate-[fade-in_0.15s] overflow-hidden rounded-b-xl">
      <p className="bg-info/10 text-info-ink grid h-full place-items-center font-medium">
        {t('toolbar.escapeToInterrupt')}
      </p>
    </div>
  );
}
