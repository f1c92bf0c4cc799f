import { useTranslation } from 'react-i18next';
import type { NavigatorType } from '../../../../shared/navigation-state.ts';
import { PanelHeader } from '../../panel/PanelHeader.tsx';
import { Empty, EmptyDescription, EmptyHeader, EmptyMedia } from '../../ui/display/empty.tsx';
import { PLACE_ICONS } from '../sidebar/place-icons.ts';

/** What the items of a list are good for. */
const HINT_KEYS: Partial<Record<NavigatorType, string>> = {
  sources: 'sourcesList.emptyDescription',
  skills: 'skillsList.emptyDescription',
  projects: 'projectsList.emptyDescription',
  colleagues: 'colleagues.emptyDescription',
  automations: 'automations.emptyDescription',
  flows: 'flows.emptyDescription',
  terminals: 'terminal.emptyDescription',
};

/** Beside a list that has no page to show; without a navigator, for a route that leads nowhere. */
export function EmptyPage({ navigator }: { navigator?: NavigatorType }) {
  const { t } = useTranslation();
  const Icon = PLACE_ICONS[`nav:${navigator}`];
  return (
    <>
      <PanelHeader />
      <Empty>
        <EmptyHeader>
          <EmptyMedia variant="icon">{Icon && <Icon />}</EmptyMedia>
          <EmptyDescription>{t((navigator && HINT_KEYS[navigator]) ?? 'errors.pageNotFound')}</EmptyDescription>
        </EmptyHeader>
      </Empty>
    </>
  );
}
