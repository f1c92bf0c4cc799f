/*
 * Lists the settings pages of one scope as a keyboard-operable listbox and keeps that list tied to
 * the window's route. The outer component derives the selected page from the navigation state and
 * the scope from that page plus the remembered scope, then hands both down. A choice travels back
 * up, where the scope is stored before the route changes. The rows share one tab stop, and both
 * the arrow handling and the zone's focus call find rows through the DOM attributes set here, so
 * those attributes must stay in step with the selectors.
 */
import { takeFocus } from '@velto/ui/focus';
import { useAtom } from 'jotai';
import type { KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import type { SettingsNavigationState } from '../../../shared/navigation-state.ts';
import { routes } from '../../../shared/routes.ts';
import {
  getSettingsPagesForScope,
  HYBRID_SETTINGS_PAGES,
  resolveSettingsScope,
  type SettingsScope,
  type SettingsSubpage,
} from '../../../shared/settings-pages.ts';
import { settingsScopeAtom } from '../../atoms/shell.ts';
import { ScrollArea } from '../../components/ui/display/scroll-area.tsx';
import { EntityRow } from '../../components/ui/entity/entity-row.tsx';
import { OpenInNewWindow } from '../../components/ui/header/header-menu.tsx';
import { MenuIcon } from '../../components/ui/menu-icon.tsx';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useZoneRef } from '../../lib/focus/focus-zones.ts';
import { navigate } from '../../lib/navigate.ts';
import { stepThrough } from '../../lib/sidebar/sidebar-items.ts';
import { getOfferedSettingsItems } from './page-table.ts';

interface SettingsNavigatorProps {
  selectedSubpage: SettingsSubpage | null;
  scope: SettingsScope;
  onSelectSubpage: (id: SettingsSubpage) => void;
}

export function SettingsNavigator({ selectedSubpage, scope, onSelectSubpage }: SettingsNavigatorProps) {
  const { t } = useTranslation();
  const offered = getOfferedSettingsItems();
  // The scope's list sets the order, and a page that is not offered simply drops out.
  const items = getSettingsPagesForScope(scope).flatMap((id) => offered.filter((item) => item.id === id));
  const ids = items.map(({ id }) => id);
  // One row alone is reachable by Tab. When the selected page is null or not in this list, the
  // first row takes that part, so the list can still be entered.
  const tabStop = ids.find((id) => id === selectedSubpage) ?? ids[0];
  const press = (event: KeyboardEvent, id: SettingsSubpage) => {
    const next = stepThrough(ids, id, event.key);
    if (next)
      takeFocus(
        event.currentTarget.closest('[role=listbox]')?.querySelector<HTMLElement>(`[data-page=${next}] [role=option]`),
      );
    else if (event.key === 'Enter' || event.key === ' ') onSelectSubpage(id);
    else return;
    // Reached for handled keys only, so Tab and the like keep their normal effect while Space does
    // not also scroll.
    event.preventDefault();
  };
  // A separator is left out on the first row and right below the selected one: with pages a, b, c
  // and b selected, only b asks for one.
  return (
    <ScrollArea role="listbox" aria-label={t('sidebar.settings')} className="flex-1 py-2">
      {items.map(({ id, icon, labelKey, descriptionKey }, index) => (
        <EntityRow
          key={id}
          icon={<MenuIcon name={icon} className="text-muted size-4" />}
          title={
            scope === 'workspace' && HYBRID_SETTINGS_PAGES.includes(id)
              ? t('settings.override', { name: t(labelKey) })
              : t(labelKey)
          }
          subtitle={t(descriptionKey)}
          isSelected={id === selectedSubpage}
          showSeparator={index > 0 && ids[index - 1] !== selectedSubpage}
          menuContent={<OpenInNewWindow route={routes.view.settingsInScope(id, scope)} />}
          dataAttributes={{ 'data-page': id }}
          onClick={() => onSelectSubpage(id)}
          buttonProps={{
            role: 'option',
            'aria-selected': id === selectedSubpage,
            tabIndex: id === tabStop ? 0 : -1,
            onKeyDown: (event) => press(event, id),
          }}
        />
      ))}
    </ScrollArea>
  );
}

/** The navigator of a window. Beside a bare route stands the application's page, unless the window is narrow. */
export function SettingsList({ state }: { state: SettingsNavigationState }) {
  const [remembered, remember] = useAtom(settingsScopeAtom);
  const { isCompactMode } = useAppShellContext();
  const zoneRef = useZoneRef({
    zoneId: 'navigator',
    // Relies on the navigator giving tabindex 0 to its single tab stop.
    focusFirst: () => takeFocus(zoneRef.current?.querySelector<HTMLElement>('[role=option][tabindex="0"]')),
  });
  // Null in compact mode marks no row as selected.
  const selected = state.subpage ?? (isCompactMode ? null : 'app');
  const scope = resolveSettingsScope(selected, remembered);
  const select = (id: SettingsSubpage) => {
    // After a link to a page of one scope, the list's pages of both scopes must open in that one too.
    remember(scope);
    // This route is built without a scope, unlike the one for a new window, so the scope has to be
    // in the atom by now.
    navigate(routes.view.settings(id));
  };
  return (
    <div ref={zoneRef} className="contents">
      <SettingsNavigator selectedSubpage={selected} scope={scope} onSelectSubpage={select} />
    </div>
  );
}
