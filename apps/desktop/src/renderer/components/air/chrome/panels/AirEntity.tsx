/*
 * Shows a skill, source, flow or automation in a sheet over the canvas, by resolving its shell
 * route to a page and rendering that page in place. A flow that is yet to be saved gets the editor
 * instead. The header button closes the sheet and navigates to the same thing in the shell.
 */
import type { AirMade } from '@velto/shared/air/spec';
import { useSetAtom } from 'jotai';
import { Maximize2 } from 'lucide-react';
import { createElement } from 'react';
import { useTranslation } from 'react-i18next';
import { parseRouteToNavigationState } from '../../../../../shared/route-navigation.ts';
import { airEntityAtom } from '../../../../atoms/air.ts';
import { NEW_FLOW } from '../../../../atoms/entities/flows.ts';
import { navigate, routes } from '../../../../lib/navigate.ts';
import { describePage } from '../../../../lib/navigation/page-id.ts';
import { findPage } from '../../../app-shell/screens/pages.tsx';
import { ScreenBoundary } from '../../../app-shell/screens/ScreenBoundary.tsx';
import { FlowEditor } from '../../../flows/editor/FlowEditor.tsx';
import { AirSheet } from '../../../ui/air-sheet.tsx';
import { Button } from '../../../ui/button.tsx';

/**
 * Needs an entry for each kind of `AirMade`, as it is indexed without a fallback. Each `routeOf`
 * takes just the slug; the routes that expect an object are wrapped to fit.
 */
const KINDS = {
  skill: { titleKey: 'air.create.skill', routeOf: routes.view.skills },
  source: { titleKey: 'air.create.connector', routeOf: (sourceSlug: string) => routes.view.sources({ sourceSlug }) },
  flow: { titleKey: 'air.create.flow', routeOf: routes.view.flow },
  automation: {
    titleKey: 'air.create.automation',
    routeOf: (automationId: string) => routes.view.automations({ automationId }),
  },
};

/** The very page that the shell shows for it. */
export function EntityPage({ entity: { kind, slug } }: { entity: AirMade }) {
  // Goes from route to navigation state, from there to a page id with props, and then to the
  // component. If a step yields nothing, the later ones are skipped and the boundary stays empty.
  const state = parseRouteToNavigationState(KINDS[kind].routeOf(slug));
  const page = state && describePage(state);
  const row = page && findPage(page.id);
  // The key makes a change of entity start the page afresh. With the kind in it, a skill and a
  // flow of the same slug stay apart.
  return <ScreenBoundary key={`${kind}/${slug}`}>{row && createElement(row.Page, page.props)}</ScreenBoundary>;
}

/** Once it is saved, it is shown like any other. What was typed into a form that is closed waits for the next one. */
function NewFlow({ onClose }: { onClose: () => void }) {
  const show = useSetAtom(airEntityAtom);
  return <FlowEditor slug={NEW_FLOW} onClose={onClose} onSaved={(slug) => show({ kind: 'flow', slug })} />;
}

export function AirEntity({ entity, onClose }: { entity: AirMade; onClose: () => void }) {
  const { t } = useTranslation();
  const { titleKey, routeOf } = KINDS[entity.kind];
  // The kind is checked too, since another kind could bear the same slug.
  const isNewFlow = entity.kind === 'flow' && entity.slug === NEW_FLOW;
  // The placeholder slug names no saved flow, so a new one leads to the edit route and not to a
  // flow's own page.
  const leave = () => {
    onClose();
    navigate(isNewFlow ? routes.view.flowEdit(NEW_FLOW) : routeOf(entity.slug));
  };
  const openInFull = (
    <Button variant="ghost" size="sm" onClick={leave}>
      <Maximize2 />
      {t('air.entity.openInFull')}
    </Button>
  );
  return (
    <AirSheet
      open
      title={t(titleKey)}
      headerActions={openInFull}
      bodyClassName="@container/panel flex flex-col"
      onClose={onClose}
    >
      {isNewFlow ? <NewFlow onClose={onClose} /> : <EntityPage entity={entity} />}
    </AirSheet>
  );
}
