/*
 * Draws one subtask of the task editor as a card with title, prompt, model and dependencies. The
 * card keeps no form state of its own: edits go up through onChange as a patch, and the new row
 * comes back through props. Dependencies are read from two places, the row for what the user
 * picked and the graph for what also follows from prompts. Row and graph entry are matched by
 * position.
 */
import {
  DropdownMenu,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '@velto/ui';
import { Trash2, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ModelProviderGroup } from '../../../../lib/providers/model-catalog.ts';
import { dependencyCandidates, type GraphRow } from '../../../../lib/step-graph.ts';
import { KeptSettings } from '../../../ui/display/kept-settings.tsx';
import { Input } from '../../../ui/input.tsx';
import { ModelSelect } from '../../../ui/pickers/model-select.tsx';
import { SelectButton } from '../../../ui/pickers/select-button.tsx';
import { Textarea } from '../../../ui/textarea.tsx';
import { lacksPrompt, type EditorSubtask } from './task-spec-form.ts';

interface SubtaskCardProps {
  row: EditorSubtask;
  /**
   * Must contain the very object passed as row, and must run in the same order as graph, because
   * positions found here are used as indexes there.
   */
  rows: EditorSubtask[];
  /** Of all rows, with what their prompts refer to. */
  graph: GraphRow[];
  groups: readonly ModelProviderGroup[];
  /**
   * Shown in the model picker while the row has no model of its own; it is not written into the
   * row.
   */
  inheritedModel: string;
  showsProblems?: boolean;
  /**
   * Takes only the fields that change. A list such as dependsOn is handed over whole, not as a
   * difference.
   */
  onChange: (patch: Partial<EditorSubtask>) => void;
  onRemove: () => void;
}

export const Problem = ({ children }: { children: string }) => (
  <span role="alert" className="text-destructive-ink text-sm">
    {children}
  </span>
);

/** Drawn only while the menu is open: it walks the graph once for every row. */
function Candidates({ row, rows, graph, onChange }: SubtaskCardProps) {
  const { t } = useTranslation();
  // The lookup goes by object identity: a copy of the row would give index -1, and so no graph
  // entry.
  const uids = dependencyCandidates(graph, graph[rows.indexOf(row)]!).map(({ uid }) => uid);
  // Filtering the rows, rather than mapping the uids, keeps the menu in the order of the cards and
  // gives access to the titles.
  const candidates = rows.filter(({ uid }) => uids.includes(uid));
  if (candidates.length === 0)
    return <StyledDropdownMenuItem disabled>{t('tasks.noAvailableSubtasks')}</StyledDropdownMenuItem>;
  // Adds to the row's own list, not to the graph's, so that a dependency that comes from a prompt
  // isn't stored as if it had been picked.
  return candidates.map(({ uid, title }) => (
    <StyledDropdownMenuItem key={uid} onClick={() => onChange({ dependsOn: [...row.dependsOn, uid] })}>
      {title || t('tasks.untitledSubtask')}
    </StyledDropdownMenuItem>
  ));
}

/**
 * Shows a chip for each dependency in the graph, but a remove button only on those that the row
 * itself lists. With 'a' picked and 'b' merely referred to in the prompt, there are two chips, and
 * only 'a' can be removed here; 'b' goes when the prompt no longer refers to it.
 */
function Dependencies(props: SubtaskCardProps) {
  const { row, rows, graph, onChange } = props;
  const { t } = useTranslation();
  const { dependsOn } = graph[rows.indexOf(row)]!;
  // The || covers both an upstream row that isn't found and one whose title is still empty.
  const titleOf = (upstream: string) => rows.find(({ uid }) => uid === upstream)?.title || t('tasks.untitledSubtask');
  return (
    <>
      {dependsOn.map((upstream) => (
        <span
          key={upstream}
          className="bg-fill-2 flex h-[26px] max-w-60 items-center rounded-md px-2 text-sm has-[button]:pr-0"
        >
          <span className="truncate">{t('tasks.dependsOnLabel', { title: titleOf(upstream) })}</span>
          {row.dependsOn.includes(upstream) && (
            <IconButton
              label={t('tasks.removeDependency')}
              className="size-6 [&>svg]:size-3"
              onClick={() => onChange({ dependsOn: row.dependsOn.filter((uid) => uid !== upstream) })}
            >
              <X />
            </IconButton>
          )}
        </span>
      ))}
      <DropdownMenu>
        <DropdownMenuTrigger>
          <SelectButton size="sm">
            {t(dependsOn.length > 0 ? 'tasks.addDependency' : 'tasks.noDependencies')}
          </SelectButton>
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent align="start">
          <Candidates {...props} />
        </StyledDropdownMenuContent>
      </DropdownMenu>
    </>
  );
}

export function SubtaskCard(props: SubtaskCardProps) {
  const { row, rows, groups, inheritedModel, showsProblems, onChange, onRemove } = props;
  const { t } = useTranslation();
  // A missing prompt is marked only once the parent asks for problems to be shown, so a fresh card
  // doesn't start out with an error.
  const isRefused = Boolean(showsProblems) && lacksPrompt(row);
  // A kind of 'session' counts as the normal case and is left out of the kept settings below,
  // whether it was given or assumed. Any other kind is put back in front of the remaining extras,
  // so that the user sees it.
  const { kind = 'session', ...others } = row.extra ?? {};
  return (
    <li className="ring-line flex flex-col gap-2 rounded-lg p-3 ring-1 ring-inset">
      <div className="flex items-center gap-2">
        <span className="bg-fill-2 text-muted grid size-6 shrink-0 place-items-center rounded-full text-sm">
          {rows.indexOf(row) + 1}
        </span>
        <Input
          autoFocus={!row.title && !row.prompt}
          value={row.title}
          aria-label={t('tasks.subtaskTitlePlaceholder')}
          placeholder={t('tasks.subtaskTitlePlaceholder')}
          onChange={({ target }) => onChange({ title: target.value })}
        />
        <IconButton label={t('tasks.removeSubtask')} onClick={onRemove}>
          <Trash2 />
        </IconButton>
      </div>
      <Textarea
        value={row.prompt}
        aria-invalid={isRefused}
        aria-label={t('tasks.promptPlaceholder')}
        placeholder={t('tasks.promptPlaceholder')}
        className="max-h-56"
        onChange={({ target }) => onChange({ prompt: target.value })}
      />
      {isRefused && <Problem>{t('tasks.toastNeedPrompt')}</Problem>}
      <div className="flex flex-wrap items-center gap-1.5">
        <ModelSelect
          size="sm"
          groups={groups}
          value={row.model ?? inheritedModel}
          connectionSlug={row.llmConnection}
          onChange={(model, llmConnection) => onChange({ model, llmConnection })}
        />
        <Dependencies {...props} />
      </div>
      <KeptSettings settings={kind === 'session' ? others : { kind, ...others }} />
    </li>
  );
}
