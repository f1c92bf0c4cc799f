import { Plus } from 'lucide-react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';

/** Drawn into the body: inside a sliding panel "fixed" would mean the panel and not the window. */
export function FabNewChat({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation();
  return createPortal(
    <button
      type="button"
      aria-label={t('menu.newChat')}
      className="bg-foreground text-background fixed right-4 bottom-[calc(16px+env(safe-area-inset-bottom))] z-30 flex size-14 items-center justify-center rounded-full shadow-lg transition-transform duration-150 hover:scale-105 active:scale-95"
      onClick={onClick}
    >
      <Plus className="size-6" strokeWidth={2} />
    </button>,
    document.body,
  );
}
