/*
 * Puts the settings list and the chosen page side by side in a sheet. The page is local state, and
 * the scope that filters the list is worked out from it and from a remembered scope kept in an
 * atom. In compact mode both halves stay mounted and a flag decides which is hidden: picking a
 * page leads to it, and the back button leads to the list.
 */
import { cn, IconButton } from '@velto/ui';
import { useAtom } from 'jotai';
import { ArrowLeft } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { resolveSettingsScope, type SettingsSubpage } from '../../../../../shared/settings-pages.ts';
import { settingsScopeAtom } from '../../../../atoms/shell.ts';
import { useAppShellContext } from '../../../../context/AppShellContext.tsx';
import { PanelContext } from '../../../../context/PanelContext.tsx';
import { SettingsNavigator } from '../../../../pages/settings/SettingsNavigator.tsx';
import { SettingsPanel } from '../../../../pages/settings/SettingsPanel.tsx';
import { ScreenBoundary } from '../../../app-shell/screens/ScreenBoundary.tsx';
import { AirSheet } from '../../../ui/air-sheet.tsx';
import { FilterChip } from '../../../ui/display/filter-chip.tsx';

/** Each is also the name of its scope's first page. */
const SCOPES = [
  ['app', 'sidebar.appSettings'],
  ['workspace', 'sidebar.workspaceSettings'],
] as const;

/** The list and the pages of the settings, over the canvas. A narrow window shows one of the two. */
export function AirSettings({ firstPage, onClose }: { firstPage: SettingsSubpage; onClose: () => void }) {
  const { t } = useTranslation();
  const { isCompactMode } = useAppShellContext();
  const [remembered, remember] = useAtom(settingsScopeAtom);
  const [page, setPage] = useState(firstPage);
  // Matters in compact mode only. Opened at 'app' the sheet begins with the list; any other first
  // page is shown straight away.
  const [showsList, setShowsList] = useState(firstPage === 'app');
  // Derived on each render and not stored, so it cannot fall out of step with the page.
  const scope = resolveSettingsScope(page, remembered);
  const open = (id: SettingsSubpage) => {
    // This is still the scope in which the user made the choice, as it was computed before the
    // page changes.
    remember(scope);
    setPage(id);
    setShowsList(false);
  };
  // Memoized so that the context value stays the same object when only the page changes. The back
  // button is given in compact mode alone, since a wide window shows the list anyway.
  const panel = useMemo(() => {
    const back = <IconButton icon={<ArrowLeft />} label={t('common.back')} onClick={() => setShowsList(true)} />;
    return { isFocusedPanel: true, leadingAction: isCompactMode ? back : undefined };
  }, [isCompactMode, t]);
  // The scope chips set the page but leave `showsList` alone, so a narrow window stays on the list
  // and shows the other scope's entries.
  return (
    <AirSheet open title={t('sidebar.settings')} className="max-w-[1040px]" bodyClassName="flex" onClose={onClose}>
      <nav
        className={cn(
          'bg-navigator border-line flex min-w-0 flex-col',
          isCompactMode ? 'flex-1' : 'w-68 border-r',
          isCompactMode && !showsList && 'hidden',
        )}
      >
        <div className="flex gap-1.5 px-3 pt-3">
          {SCOPES.map(([id, labelKey]) => (
            <FilterChip key={id} active={id === scope} onClick={() => setPage(id)}>
              {t(labelKey)}
            </FilterChip>
          ))}
        </div>
        <SettingsNavigator selectedSubpage={page} scope={scope} onSelectSubpage={open} />
      </nav>
      <div
        className={cn('bg-paper @container/panel flex min-w-0 flex-1 flex-col', isCompactMode && showsList && 'hidden')}
      >
        <PanelContext value={panel}>
          <ScreenBoundary key={page}>
            <SettingsPanel subpage={page} />
          </ScreenBoundary>
        </PanelContext>
      </div>
    </AirSheet>
  );
}
