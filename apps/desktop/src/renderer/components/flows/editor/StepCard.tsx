/*
 * Draws one step of a flow: its number and drag handle, its title, the composer for its prompt and
 * settings, and the steps it waits for. Settings that the step lacks are shown from the flow, and
 * an edit leaves through `onChange` as a patch, so an inherited value enters the step only when it
 * is chosen there. The card finds its place by uid in `form.steps` and looks up the next row in
 * `graph` by that place, so both must hold the same steps in the same order.
 */
import { isAbsolutePath } from '@velto/shared/config/drafts/checks';
import type { FileAttachment } from '@velto/shared/config/types';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { IconButton } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { GripVertical, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { skillsAtom, sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useTransportConnectionState } from '../../../hooks/desktop/use-transport-connection-state.ts';
import { isChosenFile } from '../../../lib/drafts/chosen-files.ts';
import { getPathBasename } from '../../../lib/platform.ts';
import type { GraphRow } from '../../../lib/step-graph.ts';
import { FreeFormInput } from '../../chat-input/index.ts';
import { KeptSettings } from '../../ui/display/kept-settings.tsx';
import { DependencyPicker } from '../../ui/pickers/dependency-picker.tsx';
import { toast } from '../../ui/toaster.tsx';
import type { EditorStep, FlowForm } from '../form/flow-form.ts';

/** A step that asks would wait until somebody looks at its run. */
const STEP_MODES: readonly PermissionMode[] = ['safe', 'allow-all'];

interface StepCardProps {
  step: EditorStep;
  /** A new step, whose text can be written at once. */
  isAdded: boolean;
  /** Of all steps, with what their prompts refer to. */
  graph: GraphRow[];
  /**
   * Read for the flow's defaults and for the order and titles of its steps.
   */
  form: FlowForm;
  fallbackModel: string;
  workspaceId?: string;
  /**
   * The patch is merged into the step, so a field left out of it stays as it was.
   */
  onChange: (patch: Partial<EditorStep>) => void;
  onRemove: () => void;
}

/**
 * A step stores only paths, so the other fields are filled in for display: "/w/list.md" is shown
 * as "list.md" with size 0. A path without a base name shows itself.
 */
const toAttachment = (path: string): FileAttachment => ({
  type: 'unknown',
  path,
  name: getPathBasename(path) || path,
  mimeType: '',
  size: 0,
});

function StepComposer({ step, isAdded, form, fallbackModel, workspaceId, onChange }: StepCardProps) {
  const { t } = useTranslation();
  // The composer keeps its own list of files, so only a new one forgets a refused file.
  const [refusals, setRefusals] = useState(0);
  // False until the connection state is known, so until then a file of this machine is accepted.
  const isRemote = useTransportConnectionState()?.mode === 'remote';
  const attach = (files: FileAttachment[]) => {
    // The server that runs the step finds nothing at a path of this machine.
    const canRead = (path: string) => isAbsolutePath(path) && !(isRemote && isChosenFile(path));
    // The composer hands over its complete list, and what passes replaces the stored one. Of
    // "/w/a.md" and a bare "b.md" only the first is kept, and the shorter result then brings up
    // the message.
    const paths = files.map(({ path }) => path).filter(canRead);
    onChange({ attachments: paths });
    // The composer that a new key mounts takes its files from the step, so the kept paths have to
    // be reported as well as the refusal counted.
    if (paths.length === files.length) return;
    toast.error(t(isRemote ? 'flows.editor.needsServerFile' : 'flows.editor.needsPath'));
    setRefusals((count) => count + 1);
  };
  // Each setting falls back from the step to the flow: without a mode of its own, a step in a
  // "safe" flow shows "safe", and "allow-all" if the flow has none either. `??` lets an empty
  // source list stand as the step's own choice. A model is written together with its connection,
  // so the pair can't drift apart.
  return (
    <FreeFormInput
      key={refusals}
      hideSend
      autoFocus={isAdded}
      connectionAlwaysSwitchable
      isFocusedPanel={false}
      onSubmit={() => {}}
      placeholder={t('flows.editor.simplePromptPlaceholder')}
      inputValue={step.prompt}
      onInputChange={(prompt) => onChange({ prompt })}
      attachmentsValue={step.attachments?.map(toAttachment)}
      onAttachmentsChange={attach}
      currentModel={step.model ?? fallbackModel}
      currentConnection={step.llmConnection ?? form.defaultConnection}
      onModelChange={(model, llmConnection) => onChange({ model, llmConnection })}
      permissionModes={STEP_MODES}
      permissionMode={step.permissionMode ?? form.permissionMode ?? 'allow-all'}
      onPermissionModeChange={(permissionMode) => onChange({ permissionMode })}
      workspaceId={workspaceId}
      skills={useAtomValue(skillsAtom)}
      sources={useAtomValue(sourcesAtom)}
      enabledSourceSlugs={step.sourceSlugs ?? form.sourceSlugs}
      onSourcesChange={(sourceSlugs) => onChange({ sourceSlugs })}
    />
  );
}

const DEPENDENCY_TEXTS = {
  chip: 'flows.editor.dependsOnLabel',
  remove: 'flows.editor.removeDependency',
  add: 'flows.editor.addDependency',
  none: 'flows.editor.noDependencies',
  noCandidate: 'flows.editor.noAvailableSteps',
};

/**
 * Opacity hides the controls without moving anything and leaves them reachable by keyboard. Focus
 * inside the card reveals them, and a coarse pointer, which can't hover, has them in view
 * throughout. This needs `group/step` on an ancestor.
 */
const ON_HOVER =
  'opacity-0 group-focus-within/step:opacity-100 group-hover/step:opacity-100 pointer-coarse:opacity-100';

export function StepCard(props: StepCardProps) {
  const { t } = useTranslation();
  const { step, graph, form, onChange, onRemove } = props;
  // The step must be in the form: for a stranger this is -1, and the card would be numbered 0.
  const index = form.steps.findIndex(({ uid }) => uid === step.uid);
  const titleOf = (uid: string) => {
    const named = form.steps.find((other) => other.uid === uid);
    // `||` rather than `??`, so that a title of spaces, empty once trimmed, also gives way to the
    // step's id.
    return named?.title.trim() || named?.stepId || t('flows.editor.untitledStep');
  };
  // The line breaks above a step that waits for nothing.
  const isFollowed = Boolean(graph[index + 1]?.dependsOn.length);
  // The delete button is drawn only with two steps or more, so a flow can't lose its last step
  // here.
  return (
    <div className="group/step flex gap-3">
      <div className="flex w-6 shrink-0 cursor-grab flex-col items-center">
        <span
          data-no-dnd="true"
          className="bg-fill-2 tabular my-0.5 grid size-6 place-items-center rounded-full text-sm font-medium"
        >
          {index + 1}
        </span>
        <GripVertical
          role="img"
          aria-label={t('flows.editor.dragHandle')}
          className={`text-faint my-1 size-4 ${ON_HOVER}`}
        />
        {isFollowed && <span className="bg-line-strong w-px flex-1" />}
      </div>
      <div data-no-dnd="true" className="flex min-w-0 flex-1 flex-col gap-2 pb-5">
        <div className="flex h-7 items-center gap-2">
          <input
            className="placeholder:text-faint min-w-0 flex-1 font-medium outline-none"
            aria-label={t('flows.editor.stepTitlePlaceholder')}
            placeholder={step.stepId ?? t('flows.editor.stepTitlePlaceholder')}
            value={step.title}
            onChange={(event) => onChange({ title: event.target.value })}
          />
          {form.steps.length > 1 && (
            <IconButton
              icon={<Trash2 />}
              label={t('flows.editor.deleteStep')}
              className={ON_HOVER}
              onClick={onRemove}
            />
          )}
        </div>
        <StepComposer {...props} />
        <div className="flex flex-wrap items-center gap-1.5">
          <DependencyPicker
            row={step}
            graph={graph}
            texts={DEPENDENCY_TEXTS}
            titleOf={titleOf}
            onChange={(dependsOn) => onChange({ dependsOn })}
          />
        </div>
        {step.extra && <KeptSettings settings={step.extra} />}
      </div>
    </div>
  );
}
