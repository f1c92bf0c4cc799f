/*
 * Looks up a flow by its slug among those of the active workspace and shows it together with the
 * actions made for it. If none matches, an empty info page takes over with the loading state, the
 * error or a not-found text.
 */
import { useTranslation } from 'react-i18next';
import { FlowInfoPage } from '../components/flows/FlowInfoPage.tsx';
import { useFlows } from '../components/flows/use-flows.ts';
import { Info_Page } from '../components/info/Info_Page.tsx';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import type { PageProps } from '../lib/navigation/page-id.ts';

export function FlowPage({ flowSlug }: PageProps<'flow'>) {
  const { t } = useTranslation();
  const { flows, load, actionsOf } = useFlows(useAppShellContext().activeWorkspaceId);
  const flow = flows.find(({ slug }) => slug === flowSlug);
  // Checked before the loading state and the error, so a flow that is in the list stays visible
  // whatever the load reports.
  if (flow) return <FlowInfoPage flow={flow} {...actionsOf(flow)} />;
  return (
    <Info_Page loading={load.isLoading} error={load.error} empty={t('flows.notFound')}>
      <Info_Page.Header />
    </Info_Page>
  );
}
