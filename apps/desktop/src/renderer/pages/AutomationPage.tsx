/*
 * Shows one automation with its history of runs and its last test result. The automation is looked
 * up in the workspace's list on each drawing, and the history is asked for again whenever that
 * lookup brings a different object.
 */
import { useTranslation } from 'react-i18next';
import { AutomationInfoPage } from '../components/automations/page/AutomationInfoPage.tsx';
import { useRunChanges } from '../components/automations/use-run-changes.ts';
import { getAutomationHistory, useAutomations } from '../components/automations/use-automations.ts';
import { Info_Page } from '../components/info/Info_Page.tsx';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { useAnswer } from '../hooks/use-answer.ts';
import type { PageProps } from '../lib/navigation/page-id.ts';

export function AutomationPage({ automationId }: PageProps<'automation'>) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { automations, load, automationTestResults, actionsOf } = useAutomations(activeWorkspaceId);
  const automation = automations.find(({ id }) => id === automationId);
  // Each load of the list, also the one after a test, brings a new item.
  const history = useAnswer(async () => automation && getAutomationHistory(activeWorkspaceId, automation), automation);
  // Runs can change while the automation's own item stays the same object, so the history needs
  // this second cause to reload.
  useRunChanges(history.reload);
  // Also true while the list is loading or has failed, which `Info_Page` is told apart from a
  // missing automation. The hooks stand above this return because their order must not vary.
  if (!automation) {
    return (
      <Info_Page loading={load.isLoading} error={load.error} empty={t('automations.notFound')}>
        <Info_Page.Header />
      </Info_Page>
    );
  }
  return (
    <AutomationInfoPage
      {...actionsOf(automation)}
      automation={automation}
      executions={history.value}
      historyError={history.error}
      testResult={automationTestResults[automationId]}
    />
  );
}
