/*
 * Draws the short form of a flow: title, goal and model, a switch for asking, the steps, the
 * result and the acceptance criteria. The parts keep no copy of the form: they read `form`, hand
 * patches to `onChange`, and see the outcome when new props arrive. Steps send their patches as
 * functions of the newest form, the other fields as plain objects. The only state held here is the
 * uid of the step added last.
 */
import { IconButton } from '@velto/ui';
import { Check, Plus, X } from 'lucide-react';
import { useMemo, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProviderGroup } from '../../../lib/providers/model-catalog.ts';
import { removeRow, uid } from '../../../lib/step-graph.ts';
import { SettingsCard, SettingsSection, SettingsToggle } from '../../settings/index.ts';
import { Button } from '../../ui/button.tsx';
import { confirmDeletion } from '../../ui/confirm.ts';
import { ModelSelect } from '../../ui/pickers/model-select.tsx';
import { SortableList } from '../../ui/sortable/sortable-list.tsx';
import { Textarea } from '../../ui/textarea.tsx';
import { graphOfSteps, type EditorStep, type FlowForm } from '../form/flow-form.ts';
import { applyOrder } from '../form/step-order.ts';
import { StepCard } from './StepCard.tsx';
import type { FormChange } from './use-flow-draft.ts';

export interface FlowSimpleEditorProps {
  form: FlowForm;
  /**
   * A patch replaces whole fields, so a change to one step or criterion has to carry the complete
   * new list.
   */
  onChange: (change: FormChange) => void;
  modelGroups: readonly ModelProviderGroup[];
  /** Shown where neither the flow nor a step names a model. */
  fallbackModel: string;
  workspaceId?: string;
}

const BARE_FIELD = 'placeholder:text-faint w-full min-w-0 outline-none';

function AddButton({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <div>
      <Button variant="outline" size="sm" onClick={onClick}>
        <Plus />
        {children}
      </Button>
    </div>
  );
}

/**
 * The model picker shows `fallbackModel` but writes `defaultModel`, so the caller has to derive
 * the one from the other for a choice to show.
 */
function Identity({ form, onChange, modelGroups, fallbackModel }: FlowSimpleEditorProps) {
  const { t } = useTranslation();
  const named = (label: string) => ({ 'aria-label': label, placeholder: label });
  // A flow without a `fixedId` is new, and its title takes the focus. A missing goal is drawn as
  // an empty string, because React treats a field with an undefined value as uncontrolled.
  return (
    <div className="flex flex-col gap-2">
      <input
        {...named(t('flows.editor.titlePlaceholder'))}
        autoFocus={!form.fixedId}
        className={`${BARE_FIELD} text-xl font-semibold`}
        value={form.title}
        onChange={(event) => onChange({ title: event.target.value })}
      />
      <textarea
        {...named(t('flows.editor.goalPlaceholder'))}
        rows={1}
        className={`${BARE_FIELD} field-sizing-content resize-none`}
        value={form.goal ?? ''}
        onChange={(event) => onChange({ goal: event.target.value })}
      />
      <div className="mt-1 flex flex-wrap items-center gap-2.5">
        <ModelSelect
          size="sm"
          groups={modelGroups}
          value={fallbackModel}
          connectionSlug={form.defaultConnection}
          onChange={(defaultModel, defaultConnection) => onChange({ defaultModel, defaultConnection })}
        />
        <span className="text-muted text-sm">{t('flows.editor.orchestratorModelHelp')}</span>
      </div>
    </div>
  );
}

function Steps({ form, onChange, fallbackModel, workspaceId }: FlowSimpleEditorProps) {
  const { t } = useTranslation();
  // From the newest list: a composer reports a text and its sources in one go, and a file only once it is read.
  const changeSteps = (update: (steps: EditorStep[]) => EditorStep[]) =>
    onChange(({ steps }) => ({ steps: update(steps) }));
  // Adds the dependencies that prompts imply to the stored ones. It is worked out again only when
  // the list of steps is replaced, not when the title or goal changes.
  const graph = useMemo(() => graphOfSteps(form.steps), [form.steps]);
  const [added, setAdded] = useState<string>();
  const add = () => {
    const title = t('flows.editor.defaultStepTitle', { index: form.steps.length + 1 });
    // A new step waits for the last one: after A and B it gets `[B.uid]`. With no steps,
    // `slice(-1)` is empty and so is the list.
    const step = { uid: uid(), title, prompt: '', dependsOn: form.steps.slice(-1).map((last) => last.uid) };
    changeSteps((steps) => [...steps, step]);
    setAdded(step.uid);
  };
  const remove = async ({ uid: gone, title, prompt }: EditorStep) => {
    // A prompt of nothing but spaces counts as empty and goes without a question.
    if (prompt.trim() && !(await confirmDeletion(title.trim() || t('flows.editor.untitledStep')))) return;
    // Works on the list as it is after the question, so edits made meanwhile stay. Whatever waited
    // for the removed step doesn't inherit its dependencies: taking B out of the chain A, B, C
    // leaves C waiting for nothing.
    changeSteps((steps) => removeRow(steps, gone));
  };
  // Rows are known by uid, which survives renaming and moving, so an edit reaches its step
  // wherever it now stands. A drag supplies only the order; the steps to be ordered come from the
  // newest form.
  return (
    <SettingsSection title={t('flows.labelSteps')} description={t('flows.editor.stepsHelp')}>
      <SortableList
        showOverlay={false}
        items={form.steps.map((step) => ({ id: step.uid, step }))}
        onReorder={(items) =>
          changeSteps((steps) =>
            applyOrder(
              steps,
              items.map(({ step }) => step),
            ),
          )
        }
        renderItem={({ id, step }) => (
          <StepCard
            step={step}
            isAdded={id === added}
            graph={graph}
            form={form}
            fallbackModel={fallbackModel}
            workspaceId={workspaceId}
            onChange={(patch) =>
              changeSteps((steps) => steps.map((row) => (row.uid === id ? { ...row, ...patch } : row)))
            }
            onRemove={() => void remove(step)}
          />
        )}
      />
      <AddButton onClick={add}>{t('flows.editor.addStep')}</AddButton>
    </SettingsSection>
  );
}

/**
 * A form without criteria is treated like one with an empty list, and the first edit writes the
 * list into it.
 */
function Acceptance({ form: { acceptance = [] }, onChange }: FlowSimpleEditorProps) {
  const { t } = useTranslation();
  const title = t('flows.editor.sectionAcceptance');
  // Criteria have no ids, so their position serves as key and as address. `with` and `toSpliced`
  // return copies and leave the form's own array alone. A new criterion is an empty string, which
  // is why an empty one takes the focus; those still blank are dropped when the spec is built.
  return (
    <SettingsSection
      title={title}
      description={acceptance.length === 0 ? t('flows.editor.acceptanceEmpty') : undefined}
    >
      {acceptance.length > 0 && (
        <SettingsCard>
          {acceptance.map((criterion, index) => (
            <div key={index} className="flex items-center gap-2.5 py-1.5 pr-2 pl-4">
              <Check className="text-muted size-3.5 shrink-0" />
              <input
                autoFocus={!criterion}
                aria-label={`${title} ${index + 1}`}
                placeholder={index === 0 ? t('flows.editor.acceptancePlaceholder') : undefined}
                className={BARE_FIELD}
                value={criterion}
                onChange={(event) => onChange({ acceptance: acceptance.with(index, event.target.value) })}
              />
              <IconButton
                icon={<X />}
                label={t('flows.editor.removeCriterion')}
                onClick={() => onChange({ acceptance: acceptance.toSpliced(index, 1) })}
              />
            </div>
          ))}
        </SettingsCard>
      )}
      <AddButton onClick={() => onChange({ acceptance: [...acceptance, ''] })}>
        {t('flows.editor.addCriterion')}
      </AddButton>
    </SettingsSection>
  );
}

/** A goal, some steps, and how to tell that it worked. What it doesn't draw stays in the form untouched. */
export function FlowSimpleEditor(props: FlowSimpleEditorProps) {
  const { t } = useTranslation();
  const { form, onChange } = props;
  return (
    <>
      <Identity {...props} />
      <SettingsCard>
        <SettingsToggle
          label={t('flows.editor.askLabel')}
          description={t('flows.editor.askHelp')}
          checked={Boolean(form.ask)}
          onCheckedChange={(ask) => onChange({ ask })}
        />
      </SettingsCard>
      <Steps {...props} />
      <SettingsSection title={t('flows.editor.sectionResult')} description={t('flows.editor.resultHelp')}>
        <Textarea
          rows={2}
          aria-label={t('flows.editor.sectionResult')}
          placeholder={t('flows.editor.resultPlaceholder')}
          value={form.result ?? ''}
          onChange={(event) => onChange({ result: event.target.value })}
        />
      </SettingsSection>
      <Acceptance {...props} />
    </>
  );
}
