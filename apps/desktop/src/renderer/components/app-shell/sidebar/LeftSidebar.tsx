import { cn, Hint } from '@velto/ui';
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useHotkeyLabel } from '../../../actions/registry.tsx';
import { useSessionViews, type SessionView } from '../session-list/use-session-views.tsx';
import { WorkspaceSwitcher } from './WorkspaceSwitcher.tsx';

function SidebarButton({ view }: { view: SessionView }) {
  const { icon, title, count, isActive, open } = view;
  return (
    <button
      type="button"
      aria-current={isActive ? 'page' : undefined}
      className={cn(
        'flex h-[30px] w-full items-center gap-2.5 rounded-md px-2.5 text-left',
        isActive ? 'bg-fill-3 font-medium' : 'text-muted hover:bg-fill-2',
      )}
      onClick={open}
    >
      <span className="flex size-4 shrink-0 items-center justify-center">{icon}</span>
      <span className="min-w-0 flex-1 truncate">{title}</span>
      {count ? <span className="text-faint tabular text-sm font-normal">{count}</span> : null}
    </button>
  );
}

export function LeftSidebar({ onNewChat }: { onNewChat: () => void }) {
  const { t } = useTranslation();
  const { general, byStatus } = useSessionViews();
  return (
    <nav
      aria-label={t('sidebar.mainNavigation')}
      data-focus-zone="sidebar"
      className="flex h-full flex-col gap-3 px-2.5 pb-3"
    >
      <WorkspaceSwitcher />
      <Hint label={t('menu.newChat')} hotkey={useHotkeyLabel('app.newChat') ?? undefined} side="right">
        <button
          type="button"
          className="bg-paper ring-line-strong hover:bg-fill-1 flex h-[34px] items-center gap-2 rounded-md px-2.5 font-medium shadow-xs ring-1 ring-inset"
          onClick={onNewChat}
        >
          <Plus className="size-4" />
          {t('menu.newChat')}
        </button>
      </Hint>
      <div className="flex flex-col gap-px">
        {general.map((view) => (
          <SidebarButton key={view.key} view={view} />
        ))}
      </div>
      {byStatus.length > 0 && (
        <div className="flex min-h-0 flex-col gap-px overflow-y-auto">
          <h2 className="text-faint px-2.5 pb-1 text-xs font-medium select-none">{t('sidebar.status')}</h2>
          {byStatus.map((view) => (
            <SidebarButton key={view.key} view={view} />
          ))}
        </div>
      )}
    </nav>
  );
}
