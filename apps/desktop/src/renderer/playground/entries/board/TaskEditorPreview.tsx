/*
 * Opens the task editor on a prefilled draft, in the mode the playground picks. The draft is an
 * object outside React's state, so effects pass it the mode and dispose of it at the end.
 */
import { useStore } from 'jotai';
import { useEffect, useState } from 'react';
import { TaskDraft, type DraftState } from '../../../components/kanban/editor/task-draft.ts';
import { EMPTY_FORM, type SpecForm } from '../../../components/kanban/editor/task-spec-form.ts';
import { DraftEditor } from '../../../components/kanban/editor/TaskEditor.tsx';
import { LIVE_TASK } from '../../samples/board.ts';
import { PLAYGROUND_WORKSPACE } from '../../samples/workspace.ts';

const NEW_TASK = { mode: 'create' } as const;

/**
 * Each subtask depends on the one before it: a, b, c give none, [a], [b]. `uid` repeats the id so
 * that these references match.
 */
const FORM: SpecForm = {
  ...EMPTY_FORM,
  title: LIVE_TASK.title,
  goal: 'Move every caller to the new session model, without signing anybody out.',
  orchModel: LIVE_TASK.model,
  permissionMode: 'ask',
  subtasks: LIVE_TASK.subtasks.map(({ id, title, model }, index, all) => ({
    uid: id,
    title,
    model,
    prompt: `${title}, and report what you changed.`,
    dependsOn: index > 0 ? [all[index - 1]!.id] : [],
  })),
};

export function TaskEditorPreview({ mode, onClose }: Pick<DraftState, 'mode'> & { onClose: () => void }) {
  const store = useStore();
  // The initializer function makes one draft per mount; a plain argument would build another on
  // each render.
  const [draft] = useState(() => new TaskDraft(store, PLAYGROUND_WORKSPACE.id, FORM));
  useEffect(() => draft.update({ mode }), [draft, mode]);
  useEffect(() => () => draft.dispose(), [draft]);
  return <DraftEditor draft={draft} workspaceId={PLAYGROUND_WORKSPACE.id} target={NEW_TASK} onClose={onClose} />;
}
