import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';

/** Stands beside the sliding panels, so that it keeps its corner while they move, and below sheets and the sidebar. */
export function FabNewChat({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      aria-label={t('menu.newChat')}
      className="bg-foreground text-background absolute right-4 bottom-[calc(16px+env(safe-area-inset-bottom))] z-20 flex size-14 items-center justify-center rounded-full shadow-lg transition-transform duration-150 hover:scale-105 active:scale-95"
      onClick={onClick}
    >
      <Plus className="size-6" strokeWidth={2} />
    </button>
  );
}
