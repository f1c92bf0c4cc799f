import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import type { NavigationState, NavigatorType } from '../../../../shared/navigation-state.ts';
import { describePage } from '../../../lib/navigation/page-id.ts';
import { PanelHeader } from '../../panel/PanelHeader.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia } from '../../ui/display/empty.tsx';
import { findPage } from '../screens/pages.tsx';
import { ScreenBoundary } from '../screens/ScreenBoundary.tsx';
import { PLACE_ICONS } from '../sidebar/place-icons.ts';

/** Beside a list that has no page to show; without a navigator, for a route that leads nowhere. */
function EmptyPage({ navigator }: { navigator?: NavigatorType }) {
  const { t } = useTranslation();
  const Icon = PLACE_ICONS[`nav:${navigator}`];
  return (
    <>
      <PanelHeader />
      <Empty>
        <EmptyHeader>
          <EmptyMedia variant="icon">{Icon && <Icon />}</EmptyMedia>
          {/* An empty list says itself what its items are good for. */}
          {!navigator && <EmptyDescription>{t('errors.pageNotFound')}</EmptyDescription>}
        </EmptyHeader>
      </Empty>
    </>
  );
}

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
