/*
 * Opens a task for writing and carries it through to saving, running or discarding. TaskEditor
 * gets the draft from useTaskDraft and shows a spinner, a failure with ways out, or the
 * DraftEditor. The editor lays out the definition, the results of a saved task and the commit
 * buttons, which hand the work to the draft's submit. A successful submit closes the editor first
 * and then reports a new task; a refused one keeps it open and moves the focus to what is missing.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { TASK_FILE } from '@velto/shared/tasks/spec';
import { IconButton } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useAtomValue } from 'jotai';
import { MessageSquare, Play } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskEditorTarget } from '../../../atoms/board.ts';
import { useActiveWorkspace, useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useModelChoices } from '../../../hooks/use-model-choices.ts';
import type { NewTask } from '../../../lib/sessions/display/task-sessions.ts';
import { PanelHeader } from '../../panel/PanelHeader.tsx';
import { SettingsSegmentedControl } from '../../settings/index.ts';
import { Button } from '../../ui/button.tsx';
import { confirm } from '../../ui/confirm.ts';
import { Empty, EmptyContent, EmptyDescription, EmptyHeader, EmptyTitle } from '../../ui/display/empty.tsx';
import { LoadingIndicator } from '../../ui/display/loading-indicator.tsx';
import { ResultsPanel } from '../results/ResultsPanel.tsx';
import type { TaskDraft } from './task-draft.ts';
import { TaskDefinition } from './TaskDefinition.tsx';
import { useTaskDraft } from './use-task-draft.ts';

export interface TaskEditorProps {
  workspaceId: string;
  target: TaskEditorTarget;
  onClose: () => void;
  /** The task's own session, or a subtask's. */
  onOpenSession?: (sessionId: string) => void;
  /** After `onClose`, and only for a new task. */
  onCreated?: (task: NewTask) => void;
}

type DraftProps = TaskEditorProps & { draft: TaskDraft };

function CommitButtons({ draft, target, onClose, onCreated, onRefused }: DraftProps & { onRefused: () => void }) {
  const { t } = useTranslation();
  const { sessionId, isChanged, isSaving, generation } = useAtomValue(draft.stateAtom);
  const { modelToConnection } = useModelChoices();
  // Both commit buttons wait for a save or a running generation, while Cancel waits for a save
  // alone, so a long generation can still be left.
  const isBusy = Boolean(isSaving || generation);
  // An unchanged draft closes at once. Starting a generation also sets isChanged, so leaving
  // during one asks first.
  const cancel = async () => {
    if (
      !isChanged ||
      (await confirm({ title: t('tasks.discardChanges'), confirmLabel: t('tasks.discard'), destructive: true }))
    )
      onClose();
  };
  const submit = async (startsRun: boolean) => {
    const saved = await draft.submit(modelToConnection, startsRun);
    // Nothing comes back for a missing field, a declined overwrite, an invalid spec or a failed
    // save or run. The draft has shown its own messages by then, so no toast is needed here.
    if (!saved) return onRefused();
    onClose();
    // The target decides, because sessionId would mislead: a first try that saved the task but
    // failed to start its run has already filled it, and the task has still not been reported.
    if (target.mode === 'create')
      onCreated?.({
        sessionId: saved.orchestratorSessionId,
        taskLabelId: saved.taskLabelId,
        runningSlug: startsRun ? saved.slug : undefined,
      });
  };
  return (
    <div className="flex justify-end gap-2">
      <Button variant="ghost" size="sm" disabled={isSaving} onClick={cancel}>
        {t('common.cancel')}
      </Button>
      <Button type="submit" variant="outline" size="sm" disabled={isBusy} onClick={() => submit(false)}>
        {t(sessionId ? 'common.save' : 'tasks.create')}
      </Button>
      <Button size="sm" disabled={isBusy} onClick={() => submit(true)}>
        <Play />
        <span>{t(sessionId ? 'tasks.saveAndRun' : 'tasks.createAndRun')}</span>
      </Button>
    </div>
  );
}

export function DraftEditor(props: DraftProps) {
  const { draft, workspaceId, onOpenSession } = props;
  const { t } = useTranslation();
  const { sessionId, form, isSaving } = useAtomValue(draft.stateAtom);
  const { isCompactMode } = useAppShellContext();
  const [view, setView] = useState('definition');
  // Both values are needed before results can be shown. A new draft gets them together from its
  // first successful save, and until then the view switch is left out.
  const saved = sessionId && form.fixedId ? { workspaceId, sessionId, slug: form.fixedId } : undefined;
  const views = [
    { value: 'definition', label: t('tasks.definition') },
    { value: 'results', label: t('tasks.results') },
  ];
  const chatButton = sessionId && onOpenSession && (
    <IconButton icon={<MessageSquare />} label={t('kanban.openChat')} onClick={() => onOpenSession(sessionId)} />
  );
  // Limits the search for a problem to this editor. The first match in document order wins, either
  // a field marked invalid or a button that directly follows an alert, so a button meant to be
  // found must stay the alert's next sibling.
  const editor = useRef<HTMLDivElement>(null);
  // What is missing can be far out of view.
  const goToProblem = () =>
    takeFocus(editor.current?.querySelector<HTMLElement>('[aria-invalid=true], [role=alert] + button'));
  // Never right below the header: the toast that tells of a refused save would cover them there.
  const buttons = <CommitButtons {...props} onRefused={goToProblem} />;
  // The same buttons element goes to one of two places, the header or, in compact mode, a bar
  // below the form.
  return (
    <div ref={editor} data-form="" className="flex h-full min-h-0 flex-col">
      <PanelHeader
        title={t(sessionId ? 'kanban.editTask' : 'kanban.newTask')}
        actions={
          <>
            {chatButton}
            {!isCompactMode && buttons}
          </>
        }
      />
      {saved && (
        <div className="border-line flex border-b px-3 py-2">
          <SettingsSegmentedControl
            size="sm"
            ariaLabel={t('kanban.view')}
            options={views}
            value={view}
            onValueChange={setView}
          />
        </div>
      )}
      {saved && view === 'results' ? (
        <ResultsPanel {...saved} onOpenSession={onOpenSession} />
      ) : (
        // What is typed once it is on its way would go with the form.
        <div inert={isSaving} className="contents">
          <TaskDefinition workspaceId={workspaceId} draft={draft} />
        </div>
      )}
      {isCompactMode && <div className="border-line overflow-x-auto border-t p-2">{buttons}</div>}
    </div>
  );
}

export function TaskEditor(props: TaskEditorProps) {
  const { workspaceId, target, onClose } = props;
  const { t } = useTranslation();
  const { draft, failure, retry, forget } = useTaskDraft(workspaceId, target);
  const { onOpenFile } = useAppShellContext();
  const workspace = useActiveWorkspace();
  // Forgets the draft before the parent is told, so closing is final, unlike merely leaving the
  // screen.
  const close = () => {
    forget();
    onClose();
  };
  // onClose stands after the spread to replace the parent's own. Cancel and a successful save
  // inside DraftEditor thereby go through close and forget the draft too.
  if (draft) return <DraftEditor {...props} draft={draft} onClose={close} />;
  // Neither a draft nor a failure means that the task is still being loaded.
  if (!failure) return <LoadingIndicator className="h-full" />;
  // Stays false unless the fault lies in the task file itself and an existing task was opened;
  // then the button that opens the file appears beside retry.
  const file =
    failure.isInFile && target.mode === 'edit' && `${workspace?.rootPath}/tasks/${target.taskSlug}/${TASK_FILE}`;
  return (
    <Empty role="alert" className="h-full">
      <EmptyHeader>
        <EmptyTitle>{t('common.errorLoadingContent')}</EmptyTitle>
        <EmptyDescription>{describeFailure(failure.message)}</EmptyDescription>
      </EmptyHeader>
      <EmptyContent>
        <Button variant="ghost" onClick={close}>
          {t('common.back')}
        </Button>
        {file && (
          <Button variant="outline" onClick={() => onOpenFile(file)}>
            {t('tasks.editFile')}
          </Button>
        )}
        <Button onClick={retry}>{t('common.retry')}</Button>
      </EmptyContent>
    </Empty>
  );
}
