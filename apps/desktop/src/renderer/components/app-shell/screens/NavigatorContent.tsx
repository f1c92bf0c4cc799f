import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { DEFAULT_NAVIGATION_STATE } from '../../../../shared/navigation-state.ts';
import { useNavigationState } from '../../../context/NavigationContext.tsx';
import { NavigatorPanel, Panel } from '../../panel/Panel.tsx';
import { findNavigator, hasNavigator } from './navigators.tsx';
import { ScreenBoundary } from './ScreenBoundary.tsx';

/** The list that belongs to the focused panel. A link to one that this window lacks leaves the chats in reach. */
export const NavigatorContent = memo(function NavigatorContent() {
  const { t } = useTranslation();
  const wanted = useNavigationState();
  const state = hasNavigator(wanted.navigator) ? wanted : DEFAULT_NAVIGATION_STATE;
  const { List, titleKey } = findNavigator(state.navigator)!;
  const list = (
    <ScreenBoundary key={state.navigator}>
      <List state={state} />
    </ScreenBoundary>
  );
  return titleKey ? <NavigatorPanel title={t(titleKey)}>{list}</NavigatorPanel> : <Panel>{list}</Panel>;
});
