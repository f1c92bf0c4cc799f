/*
 * Gives the automations list its actions and its history, with desktopApi as the way to the
 * server. The hook reads the list and a shared atom of test results keyed by automation id;
 * actionsOf then builds the handlers for one item from the values that item had at render. Toggle,
 * duplicate and delete report failures through a toast and leave the list alone, while test and
 * replay end with a refresh. A test passes through the atom twice, first as running and then with
 * its outcome.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useAtom } from 'jotai';
import { useTranslation } from 'react-i18next';
import { automationLists, automationTestResultsAtom } from '../../atoms/entities/automations.ts';
import { useEntityList } from '../../hooks/use-workspace-entities.ts';
import type { AutomationListItem, TestResult } from '../../lib/automations/types.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { confirmDeletion } from '../ui/confirm.ts';
import { failWith } from '../ui/show-failure.ts';
import { toast } from '../ui/toaster.tsx';
import { toExecutionEntry, toTestResult } from './model/outcomes.ts';

/**
 * Upper bound on the entries asked of the server in one history call.
 */
const HISTORY_LENGTH = 20;

/** Calls by place. The id goes along, so that the server refuses when another automation has moved there. */
export const automationCalls = (workspaceId: string, { event, matcherIndex, storedId }: AutomationListItem) => ({
  // Takes the wanted state, not a flip, so sending the same call twice asks for the same outcome.
  setEnabled: (on: boolean) => desktopApi().setAutomationEnabled(workspaceId, event, matcherIndex, on, storedId),
  rename: (name: string) => desktopApi().renameAutomation(workspaceId, event, matcherIndex, name, storedId),
  duplicate: () => desktopApi().duplicateAutomation(workspaceId, event, matcherIndex, storedId),
  remove: () => desktopApi().deleteAutomation(workspaceId, event, matcherIndex, storedId),
});

/**
 * The entries are mapped together with the automation's own event and their position in the
 * answer. A failed call rejects, so the caller has to handle it.
 */
export async function getAutomationHistory(workspaceId: string, { id, event }: AutomationListItem) {
  const entries = await desktopApi().getAutomationHistory(workspaceId, id, HISTORY_LENGTH);
  return entries.map((entry, index) => toExecutionEntry(entry, event, index));
}

/**
 * Settles with a result even when the call fails: a rejection becomes an error result whose stderr
 * holds the described failure. onTest relies on this, since otherwise the result would stay at
 * running.
 */
function runTest(workspaceId: string, automation: AutomationListItem): Promise<TestResult> {
  const { id, name, actions, permissionMode, labels, telegramTopic } = automation;
  return desktopApi()
    .testAutomation({
      workspaceId,
      automationId: id,
      automationName: name,
      actions,
      permissionMode,
      labels,
      telegramTopic,
    })
    .then(toTestResult, (failure) => ({ state: 'error', stderr: describeFailure(failure) }));
}

/** No operation changes the list: that follows the file. */
export function useAutomations(workspaceId: string) {
  const { t } = useTranslation();
  const [automations, load] = useEntityList(automationLists, workspaceId);
  const [automationTestResults, setResults] = useAtom(automationTestResultsAtom);

  const actionsOf = (automation: AutomationListItem) => {
    const { id, event, name, enabled } = automation;
    const calls = automationCalls(workspaceId, automation);
    // The updater form merges into the newest results, so two tests that run side by side keep
    // each other's entry.
    const report = (result: TestResult) => setResults((results) => ({ ...results, [id]: result }));
    return {
      // Asks for the opposite of the enabled value seen at render; an item with enabled true sends
      // false.
      onToggleEnabled: () => void calls.setEnabled(!enabled).catch(failWith(t('toast.failedToToggleAutomation'))),
      onDuplicate: () => void calls.duplicate().catch(failWith(t('toast.failedToDuplicateAutomation'))),
      onDelete: async () => {
        // Nothing is sent unless the user confirms. A failed removal ends in a toast, so the
        // handler itself still resolves.
        if (await confirmDeletion(name)) await calls.remove().catch(failWith(t('toast.failedToDeleteAutomation')));
      },
      onTest: async () => {
        // Replaces the result of an earlier test before the call starts, so no old outcome shows
        // while the new one is pending.
        report({ state: 'running' });
        report(await runTest(workspaceId, automation));
        await load.refresh();
      },
      // Without a retryId the call names just the automation and its event.
      onReplay: async (retryId?: string) => {
        try {
          const { results } = await desktopApi().replayAutomation(workspaceId, id, event, retryId);
          // A call that resolves can still carry failed deliveries. The first of them is shown and
          // stands for the rest; with an empty list the replay counts as completed.
          const failed = results.find(({ success }) => !success);
          if (failed) failWith(t('toast.replayFailed'))(failed);
          else toast.success(t('toast.webhookReplayCompleted'));
        } catch (failure) {
          failWith(t('toast.replayFailed'))(failure);
        }
        // Stands after the try block, so the list is read again after a failed replay too.
        await load.refresh();
      },
    };
  };
  return { automations, load, automationTestResults, actionsOf };
}
