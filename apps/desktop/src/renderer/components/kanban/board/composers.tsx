/*
 * Lets the user type the title of a new task or subtask in place. Both composers keep their text
 * in `useTitleDraft`, where null shows a button and a string shows the field, and `TitleField`
 * turns keys into calls. They end differently: the one for tasks stays open after Enter for the
 * next title and also commits when the focus leaves. The one for subtasks closes after each, and
 * otherwise keeps the draft open.
 */
import { DEFAULT_MODEL } from '@velto/shared/config/models';
import { Plus } from 'lucide-react';
import { useState, type FocusEventHandler, type KeyboardEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useDraftText } from '../../../hooks/use-draft-text.ts';
import { isLeft } from '../../../lib/focus/field-focus.ts';
import type { ModelProviderGroup } from '../../../lib/providers/model-catalog.ts';
import { Button } from '../../ui/button.tsx';
import { ModelSelect } from '../../ui/pickers/model-select.tsx';
import { Textarea } from '../../ui/textarea.tsx';

/** Null while the composer is closed. A tile that an agent moves to another column takes what is being typed along. */
function useTitleDraft(draftId: string) {
  const [text, setText] = useDraftText(draftId);
  // Read once, at mounting: text left over from an earlier mount opens the composer again at once.
  const [isOpen, setOpen] = useState(text !== '');
  // An empty string empties the field but leaves it open; null empties and closes it. Text alone
  // could not tell these two apart, hence `isOpen`.
  const change = (next: string | null) => {
    setOpen(next !== null);
    setText(next ?? '');
  };
  return { draft: isOpen ? text : null, change, open: () => setOpen(true) };
}

interface TitleFieldProps {
  placeholder: string;
  value: string;
  /** Null closes the composer. */
  onChange: (value: string | null) => void;
  /**
   * Called for Enter without Shift. Shift+Enter is left to the textarea and starts a new line.
   */
  onEnter: () => void;
  onBlur?: FocusEventHandler;
}

function TitleField({ onChange, onEnter, ...field }: TitleFieldProps) {
  const handleKey = (event: KeyboardEvent) => {
    const isEnter = event.key === 'Enter' && !event.shiftKey;
    // While an input method is composing, Enter and Escape belong to it. Without this check,
    // confirming a Japanese word would submit half a title.
    if (event.nativeEvent.isComposing || !(isEnter || event.key === 'Escape')) return;
    // Keeps Enter from also writing a line break into the field.
    event.preventDefault();
    if (isEnter) onEnter();
    else onChange(null);
  };
  return (
    <Textarea
      {...field}
      autoFocus
      rows={1}
      aria-label={field.placeholder}
      className="max-h-40 min-h-0"
      onKeyDown={handleKey}
      onChange={({ target }) => onChange(target.value)}
    />
  );
}

export function NewTaskComposer({ onCreate }: { onCreate: (title: string) => void }) {
  const { t } = useTranslation();
  // One draft for each workspace, so switching does not carry a half-typed title over.
  const { draft, change, open } = useTitleDraft(`new-task-${useAppShellContext().activeWorkspaceId}`);
  if (draft === null) {
    return (
      <Button variant="ghost" className="border-line-strong w-full border border-dashed" onClick={open}>
        <Plus />
        {t('kanban.newTask')}
      </Button>
    );
  }
  // Enter on ` Tea ` creates `Tea` and leaves an empty open field. Enter on blanks creates nothing
  // and closes it. Leaving the field creates what is there and closes in any case.
  const commit = (staysOpen: boolean) => {
    const title = draft.trim();
    if (title) onCreate(title);
    change(title && staysOpen ? '' : null);
  };
  return (
    <TitleField
      placeholder={t('kanban.newTaskTitle')}
      value={draft}
      onChange={change}
      onEnter={() => commit(true)}
      onBlur={(event) => isLeft(event) && commit(false)}
    />
  );
}

export interface ModelChoices {
  groups: readonly ModelProviderGroup[];
  defaultModel?: string;
  defaultConnection?: string;
}

interface AddSubtaskProps {
  taskId: string;
  models?: ModelChoices;
  onAdd: (title: string, model: string, connectionSlug?: string) => void;
}

export function AddSubtask({ taskId, models, onAdd }: AddSubtaskProps) {
  const { t } = useTranslation();
  const { groups = [], defaultModel, defaultConnection } = models ?? {};
  const { draft, change, open } = useTitleDraft(`subtask-${taskId}`);
  // Undefined until the user picks, so that until then a changed default still comes through. The
  // choice is not reset by `submit` and holds for the next subtask of this tile.
  const [picked, setPicked] = useState<{ model: string; connection?: string }>();
  // Model and connection are taken as a pair from one source, so a picked model is not combined
  // with the default connection. Without a default model the first model of the first group
  // serves, and `DEFAULT_MODEL` if there is none.
  const { model, connection } = picked ?? {
    model: defaultModel ?? groups[0]?.models[0]?.id ?? DEFAULT_MODEL,
    connection: defaultConnection,
  };
  if (draft === null) {
    return (
      <button
        type="button"
        data-no-dnd="true"
        className="text-faint hover:text-foreground flex h-6 items-center gap-1 text-xs"
        onClick={open}
      >
        <Plus className="size-3" />
        {t('kanban.addSubtask')}
      </button>
    );
  }
  const submit = () => {
    // The button is disabled for a blank title, but Enter gets here without it.
    if (!draft.trim()) return;
    onAdd(draft.trim(), model, connection);
    change(null);
  };
  return (
    <div data-no-dnd="true" className="flex w-full flex-col gap-1.5">
      <TitleField placeholder={t('kanban.describeSubtask')} value={draft} onChange={change} onEnter={submit} />
      <div className="flex items-center">
        {groups.length > 0 && (
          <ModelSelect
            size="sm"
            width={140}
            groups={groups}
            value={model}
            connectionSlug={connection}
            onChange={(id, slug) => setPicked({ model: id, connection: slug })}
          />
        )}
        <Button size="sm" className="ml-auto" disabled={!draft.trim()} onClick={submit}>
          {t('kanban.add')}
        </Button>
      </div>
    </div>
  );
}
