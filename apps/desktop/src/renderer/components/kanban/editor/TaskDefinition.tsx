/*
 * Draws the form in which a task is written: title, goal, criteria and settings on one side, the
 * subtask plan on the other. No component here holds state; all read the draft's stateAtom and
 * write through draft.edit or draft.update, so a change comes back as a new render. The mode in
 * that state picks the right side, a button that asks for a generated plan or the editable list of
 * subtasks. A plan that arrives switches the mode to manual inside the draft, which brings the
 * list up without any call from here.
 */
import { useAtomValue } from 'jotai';
import { Plus, Sparkles } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useModelChoices } from '../../../hooks/use-model-choices.ts';
import { removeRow } from '../../../lib/step-graph.ts';
import { SettingsSegmentedControl } from '../../settings/index.ts';
import { Button } from '../../ui/button.tsx';
import { confirm, confirmDeletion } from '../../ui/confirm.ts';
import { LoadingIndicator } from '../../ui/display/loading-indicator.tsx';
import { Input } from '../../ui/input.tsx';
import { Textarea } from '../../ui/textarea.tsx';
import { Problem, SubtaskCard } from './SubtaskCard.tsx';
import type { DraftState, TaskDraft } from './task-draft.ts';
import { graphOfSubtasks, newSubtask, tellResult, type EditorSubtask } from './task-spec-form.ts';
import { TaskSettings } from './TaskSettings.tsx';

/**
 * The label element encloses its control, so a click on the text focuses it without an id to pair
 * the two.
 */
const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <label className="flex flex-col gap-1.5">
    <span className="font-medium">{label}</span>
    {children}
  </label>
);

function Generator({ draft }: { draft: TaskDraft }) {
  const { t } = useTranslation();
  const { form, generation } = useAtomValue(draft.stateAtom);
  const { modelToConnection } = useModelChoices();
  const generate = async () => {
    // With no subtasks the first test is true and nothing is asked. Otherwise a declined question
    // ends here, before generatePlan has discarded or changed anything.
    const isAgreed =
      form.subtasks.length === 0 || (await confirm({ title: t('tasks.replacePlan'), destructive: true }));
    if (isAgreed) await draft.generatePlan(modelToConnection);
  };
  // generation is the AbortController of the running request. Stop aborts it, and the finally
  // block of generatePlan clears the field, which brings the generate button back.
  return (
    <div className="border-line-strong flex flex-col items-center gap-4 rounded-lg border border-dashed p-10 text-center">
      {generation ? (
        <>
          <LoadingIndicator label={t('tasks.generating')} />
          <Button variant="outline" onClick={() => generation.abort()}>
            {t('tasks.stop')}
          </Button>
        </>
      ) : (
        <>
          <p className="text-muted max-w-80">{t('tasks.generateHint')}</p>
          <Button onClick={generate}>
            <Sparkles />
            {t('tasks.generatePlan')}
          </Button>
        </>
      )}
    </div>
  );
}

function Rows({ draft }: { draft: TaskDraft }) {
  const { t } = useTranslation();
  const {
    form: { subtasks: rows, orchModel },
    showsProblems,
  } = useAtomValue(draft.stateAtom);
  const { groups, defaultModel } = useModelChoices();
  // draft.edit spreads the old form, so rows stays the same array while other fields are typed in,
  // and the graph is worked out again just when the subtasks change.
  const graph = useMemo(() => graphOfSubtasks(rows), [rows]);
  // Takes the rows from the draft at the time of the call, not from this render. remove waits for
  // a dialog first, and writing back the rows it was drawn with could undo a change made
  // meanwhile.
  const changeRows = (update: (latest: EditorSubtask[]) => EditorSubtask[]) =>
    draft.edit({ subtasks: update(draft.state.form.subtasks) });
  const remove = async ({ uid: gone, title, prompt }: EditorSubtask) => {
    // A subtask whose prompt is empty or blank goes without a question, even if it has a title. An
    // untitled one is named by a stock text in the dialog.
    if (prompt.trim() && !(await confirmDeletion(title.trim() || t('tasks.untitledSubtask')))) return;
    changeRows((latest) => removeRow(latest, gone));
  };
  // Handlers find their row by uid in the latest list, so a patch that comes for a removed row
  // alters no other.
  return (
    <>
      <ol className="flex flex-col gap-2 empty:hidden">
        {rows.map((row) => (
          <SubtaskCard
            key={row.uid}
            {...{ row, rows, graph, groups, showsProblems }}
            inheritedModel={orchModel || defaultModel}
            onChange={(patch) =>
              changeRows((latest) => latest.map((other) => (other.uid === row.uid ? { ...other, ...patch } : other)))
            }
            onTellResult={(upstream) => changeRows((latest) => tellResult(latest, row.uid, upstream))}
            onRemove={() => void remove(row)}
          />
        ))}
      </ol>
      {showsProblems && rows.length === 0 && <Problem>{t('tasks.toastNeedSubtask')}</Problem>}
      <Button variant="outline" onClick={() => changeRows((latest) => [...latest, newSubtask()])}>
        <Plus />
        {t('kanban.addSubtask')}
      </Button>
    </>
  );
}

export function TaskDefinition({ workspaceId, draft }: { workspaceId: string; draft: TaskDraft }) {
  const { t } = useTranslation();
  const { form, mode, generation, showsProblems } = useAtomValue(draft.stateAtom);
  // A title of blanks counts as missing, the same test that refuses the save. Nothing is marked
  // before a first refusal sets showsProblems.
  const lacksTitle = Boolean(showsProblems) && !form.title.trim();
  // The const assertion keeps the values as literals, which the control's DraftState mode type
  // demands.
  const modes = [
    { value: 'generate', label: t('tasks.modeGenerate') },
    { value: 'manual', label: t('tasks.modeManual') },
  ] as const;
  // While a plan is generated the fieldset is disabled and the mode switch hidden. Generator lies
  // outside the fieldset, so its Stop button still works.
  return (
    <div className="@container min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto grid max-w-6xl grid-cols-1 items-start gap-8 p-5 @3xl:grid-cols-[360px_minmax(0,1fr)]">
        <fieldset disabled={Boolean(generation)} className="flex min-w-0 flex-col gap-4">
          <Field label={t('tasks.title')}>
            <Input
              value={form.title}
              aria-invalid={lacksTitle}
              onChange={({ target }) => draft.edit({ title: target.value })}
            />
            {lacksTitle && <Problem>{t('tasks.toastNeedTitle')}</Problem>}
          </Field>
          <Field label={t('tasks.goal')}>
            <Textarea
              autoFocus={!form.title}
              value={form.goal}
              className="max-h-72 min-h-24"
              onChange={({ target }) => draft.edit({ goal: target.value })}
            />
          </Field>
          <Field label={t('tasks.acceptanceCriteria')}>
            <Textarea
              value={form.acceptanceCriteria}
              className="max-h-56"
              onChange={({ target }) => draft.edit({ acceptanceCriteria: target.value })}
            />
          </Field>
          <TaskSettings workspaceId={workspaceId} form={form} onChange={(patch) => draft.edit(patch)} />
        </fieldset>
        <section className="flex flex-col gap-3">
          <div className="flex min-h-7 items-center gap-3">
            <h2 className="font-medium">{t('kanban.subtasks')}</h2>
            {!generation && (
              <SettingsSegmentedControl<DraftState['mode']>
                size="sm"
                ariaLabel={t('kanban.subtasks')}
                options={modes}
                value={mode}
                onValueChange={(next) => draft.update({ mode: next })}
              />
            )}
          </div>
          {mode === 'generate' ? <Generator draft={draft} /> : <Rows draft={draft} />}
        </section>
      </div>
    </div>
  );
}
