/*
 * Edits one subtask in the task form: title, prompt, model and dependencies. The card keeps no
 * copy of the row: an edit goes out through `onChange` as a patch with the changed fields, and the
 * new value comes back in `row`. It gets all rows and their graph as well, because its number, the
 * possible dependencies and the results on offer depend on the other subtasks.
 */
import { IconButton } from '@velto/ui';
import { Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { ModelProviderGroup } from '../../../lib/providers/model-catalog.ts';
import type { GraphRow } from '../../../lib/step-graph.ts';
import { Button } from '../../ui/button.tsx';
import { KeptSettings } from '../../ui/display/kept-settings.tsx';
import { Input } from '../../ui/input.tsx';
import { DependencyPicker } from '../../ui/pickers/dependency-picker.tsx';
import { ModelSelect } from '../../ui/pickers/model-select.tsx';
import { Textarea } from '../../ui/textarea.tsx';
import { lacksPrompt, untoldResults, type EditorSubtask } from './task-spec-form.ts';

interface SubtaskCardProps {
  row: EditorSubtask;
  /**
   * Must contain `row` as the very same object, because `indexOf` finds the card's number by
   * identity. The third row shows 3; a copy would not be found and would show 0.
   */
  rows: EditorSubtask[];
  /** Of all rows, with what their prompts refer to. */
  graph: GraphRow[];
  groups: readonly ModelProviderGroup[];
  /**
   * Shown while the row has no model of its own. It is not written into the row; only a pick in
   * the select does that.
   */
  inheritedModel: string;
  /**
   * Until this is set, a missing prompt is not marked, so a row just added does not start out with
   * an error.
   */
  showsProblems?: boolean;
  onChange: (patch: Partial<EditorSubtask>) => void;
  /** Puts the result of another row into this one's prompt. */
  onTellResult: (uid: string) => void;
  onRemove: () => void;
}

/**
 * The `alert` role has screen readers announce the text when it appears, without moving the focus.
 */
export const Problem = ({ children }: { children: string }) => (
  <span role="alert" className="text-destructive-ink text-sm">
    {children}
  </span>
);

/**
 * Translation keys, not finished texts.
 */
const DEPENDENCY_TEXTS = {
  chip: 'tasks.dependsOnLabel',
  remove: 'tasks.removeDependency',
  add: 'tasks.addDependency',
  none: 'tasks.noDependencies',
  noCandidate: 'tasks.noAvailableSubtasks',
};

export function SubtaskCard(props: SubtaskCardProps) {
  const { row, rows, graph, groups, inheritedModel, showsProblems, onChange, onTellResult, onRemove } = props;
  const { t } = useTranslation();
  // The same value marks the field as invalid and shows the message below it, so the two cannot
  // disagree.
  const isRefused = Boolean(showsProblems) && lacksPrompt(row);
  // Splits `extra` for the list of kept settings at the bottom. The kind is shown there only if it
  // is not `session`: `{ kind: 'x', a: 1 }` shows both entries, `{ a: 1 }` just `a`. A row without
  // `extra` gives an empty `others`.
  const { kind = 'session', ...others } = row.extra ?? {};
  // Worked out anew on each render, so a button goes as soon as its result no longer counts as
  // untold, and the whole hint goes with the last one.
  const untold = untoldResults(rows, row);
  const prompt = useRef<HTMLTextAreaElement>(null);
  const insert = (uid: string) => {
    // The button goes with its click, and would take the focus along.
    prompt.current?.focus();
    // The text is not put into the field here. The owner changes the row, and the focused field
    // then receives the longer prompt as its value.
    onTellResult(uid);
  };
  // A row with neither title nor prompt takes the focus into its title when it mounts, so a new
  // subtask can be typed at once. Rows that come with text leave the focus where it is.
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
        <IconButton icon={<Trash2 />} label={t('tasks.removeSubtask')} onClick={onRemove} />
      </div>
      <Textarea
        ref={prompt}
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
        <DependencyPicker
          row={row}
          graph={graph}
          texts={DEPENDENCY_TEXTS}
          titleOf={(uid) => rows.find((other) => other.uid === uid)?.title || t('tasks.untitledSubtask')}
          onChange={(dependsOn) => onChange({ dependsOn })}
        />
      </div>
      {untold.length > 0 && (
        <p className="text-muted flex flex-wrap items-center gap-1.5 text-sm">
          {t('tasks.resultHint')}
          {untold.map(({ uid, reference }) => (
            <Button key={uid} variant="outline" size="sm" className="font-mono" onClick={() => insert(uid)}>
              {reference}
            </Button>
          ))}
        </p>
      )}
      <KeptSettings settings={kind === 'session' ? others : { kind, ...others }} />
    </li>
  );
}
