import { isAbsolutePath } from '@velto/shared/config/drafts/checks';
import type { FileAttachment } from '@velto/shared/config/types';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '@velto/ui';
import { useAtomValue } from 'jotai';
import { GripVertical, Trash2, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { skillsAtom, sourcesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { getPathBasename } from '../../../lib/platform.ts';
import { dependencyCandidates, type GraphRow } from '../../../lib/step-graph.ts';
import { FreeFormInput } from '../../chat-input/index.ts';
import { KeptSettings } from '../../ui/display/kept-settings.tsx';
import { SelectButton } from '../../ui/pickers/select-button.tsx';
import { toast } from '../../ui/toaster.tsx';
import type { EditorStep, FlowForm } from '../form/flow-form.ts';

/** A step that asks would wait until somebody looks at its run. */
const STEP_MODES: readonly PermissionMode[] = ['safe', 'allow-all'];

interface StepCardProps {
  step: EditorStep;
  /** Its text can be written at once. */
  isAdded: boolean;
  /** Of all steps, with what their prompts refer to. */
  graph: GraphRow[];
  form: FlowForm;
  fallbackModel: string;
  workspaceId?: string;
  onChange: (patch: Partial<EditorStep>) => void;
  onRemove: () => void;
}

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
  const attach = (files: FileAttachment[]) => {
    const paths = files.map(({ path }) => path).filter(isAbsolutePath);
    onChange({ attachments: paths });
    if (paths.length === files.length) return;
    toast.error(t('flows.editor.needsPath'));
    setRefusals((count) => count + 1);
  };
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
      currentConnection={step.llmConnection ?? (step.model ? undefined : form.defaultConnection)}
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

function Dependencies({ step, graph, form: { steps }, onChange }: StepCardProps) {
  const { t } = useTranslation();
  const titleOf = (uid: string) => {
    const named = steps.find((row) => row.uid === uid);
    return named?.title.trim() || named?.stepId || t('flows.editor.untitledStep');
  };
  const row = graph.find(({ uid }) => uid === step.uid) ?? step;
  const candidates = dependencyCandidates(graph, row);
  const drop = (gone: string) => onChange({ dependsOn: step.dependsOn.filter((uid) => uid !== gone) });
  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {row.dependsOn.map((upstream) => (
        <span key={upstream} className="bg-fill-2 flex min-h-7 items-center rounded-md px-2 text-sm has-[button]:pr-0">
          <span className="max-w-42 truncate">{t('flows.editor.dependsOnLabel', { title: titleOf(upstream) })}</span>
          {step.dependsOn.includes(upstream) && (
            <IconButton label={t('flows.editor.removeDependency')} onClick={() => drop(upstream)}>
              <X />
            </IconButton>
          )}
        </span>
      ))}
      <DropdownMenu>
        <DropdownMenuTrigger>
          <SelectButton size="sm" className="w-auto min-w-36">
            {t(row.dependsOn.length > 0 ? 'flows.editor.addDependency' : 'flows.editor.noDependencies')}
          </SelectButton>
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent align="start">
          {candidates.map((candidate) => (
            <StyledDropdownMenuItem
              key={candidate.uid}
              onClick={() => onChange({ dependsOn: [...step.dependsOn, candidate.uid] })}
            >
              {titleOf(candidate.uid)}
            </StyledDropdownMenuItem>
          ))}
          {candidates.length === 0 && (
            <StyledDropdownMenuItem disabled>{t('flows.editor.noAvailableSteps')}</StyledDropdownMenuItem>
          )}
        </StyledDropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}

const ON_HOVER =
  'opacity-0 group-focus-within/step:opacity-100 group-hover/step:opacity-100 pointer-coarse:opacity-100';

export function StepCard(props: StepCardProps) {
  const { t } = useTranslation();
  const { step, graph, form, onChange, onRemove } = props;
  const index = form.steps.findIndex(({ uid }) => uid === step.uid);
  // The line breaks above a step that waits for nothing.
  const isFollowed = Boolean(graph[index + 1]?.dependsOn.length);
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
            <IconButton label={t('flows.editor.deleteStep')} className={ON_HOVER} onClick={onRemove}>
              <Trash2 />
            </IconButton>
          )}
        </div>
        <StepComposer {...props} />
        <Dependencies {...props} />
        {step.extra && <KeptSettings settings={step.extra} />}
      </div>
    </div>
  );
}
