/*
 * Finds the page that a navigation state describes and draws it inside a boundary, or an empty
 * page if there is none.
 */
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { NavigationState } from '../../../../shared/navigation-state.ts';
import { describePage } from '../../../lib/navigation/page-id.ts';
import { PanelHeader } from '../../panel/PanelHeader.tsx';
import { Empty, EmptyDescription } from '../../ui/display/empty.tsx';
import { findPage } from '../screens/pages.tsx';
import { ScreenBoundary } from '../screens/ScreenBoundary.tsx';

/** The list beside it says itself what its items are good for. */
function EmptyPage({ isLost }: { isLost: boolean }) {
  const { t } = useTranslation();
  return (
    <>
      <PanelHeader />
      {isLost && (
        <Empty>
          <EmptyDescription>{t('errors.pageNotFound')}</EmptyDescription>
        </Empty>
      )}
    </>
  );
}

/** The page that a panel's route names. */
export const MainContentPanel = memo(function MainContentPanel({ state }: { state: NavigationState | null }) {
  const page = state && describePage(state);
  const row = page && findPage(page.id);
  // No state, or a page without a row, counts as lost and says so. A state that describes no page
  // gives just the header.
  if (!page || !row) return <EmptyPage isLost={!state || page !== undefined} />;
  // The key covers the page's id and props, so going to another item mounts the page afresh.
  return (
    <ScreenBoundary key={JSON.stringify(page)} header={<PanelHeader />}>
      <row.Page {...page.props} />
    </ScreenBoundary>
  );
});
