import { memo } from 'react';
import type { NavigationState } from '../../../../shared/navigation-state.ts';
import { describePage } from '../../../lib/navigation/page-id.ts';
import { PanelHeader } from '../../panel/PanelHeader.tsx';
import { EmptyPage } from '../screens/EmptyPage.tsx';
import { findPage } from '../screens/pages.tsx';
import { ScreenBoundary } from '../screens/ScreenBoundary.tsx';

/** The page that a panel's route names. */
export const MainContentPanel = memo(function MainContentPanel({ state }: { state: NavigationState | null }) {
  const page = state && describePage(state);
  const row = page && findPage(page.id);
  if (!page || !row) return <EmptyPage navigator={state?.navigator} />;
  return (
    <ScreenBoundary key={JSON.stringify(page)} header={<PanelHeader />}>
      <row.Page {...page.props} />
    </ScreenBoundary>
  );
});
