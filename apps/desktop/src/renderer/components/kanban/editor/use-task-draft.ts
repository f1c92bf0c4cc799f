/*
 * Gives the task editor a draft to work on, for a new task, a saved one, or a chat that has no
 * task file yet. It first looks for an unsaved form kept under the task's key, and only without
 * one loads a form from the workspace settings, the task's file or the chat's own settings. For an
 * existing tile, the session then adds its project, mode and subtasks. The outcome is stored with
 * the target it was loaded for, as a draft or as a failure.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { useStore } from 'jotai';
import { useEffect, useReducer, useState } from 'react';
import type { TaskEditorTarget } from '../../../atoms/board.ts';
import { sessionMetaMapAtom, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useModelChoices } from '../../../hooks/use-model-choices.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { describeFirstError } from '../../../lib/text/first-error.ts';
import { getUnsavedForm } from '../../../lib/unsaved-forms.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { childrenOf } from '../model/assemble-tasks.ts';
import { type KeptTask, TaskDraft, taskKeyOf } from './task-draft.ts';
import { EMPTY_FORM, quickAddChildToSubtask, specToForm, type SpecForm } from './task-spec-form.ts';

/**
 * Lets the hook tell a file that gave no spec from a call that failed, which decides isInFile.
 */
class UnreadableTask extends Error {}

async function readForm(workspaceId: string, slug: string): Promise<SpecForm> {
  const { spec, validation, yaml } = await desktopApi().getTask(workspaceId, slug);
  if (!spec) throw new UnreadableTask(describeFirstError(validation));
  // The slug by which the task was opened wins over the id written in its file, so saving keeps to
  // that slug.
  return { ...specToForm(spec), fixedId: slug, fileText: yaml };
}

/** Adds what the tile knows: its project, its mode, and the subtasks that were added on it. */
function withTile(form: SpecForm, metas: ReadonlyMap<string, SessionMeta>, sessionId: string): SpecForm {
  // A known session decides the project even when it has none; the form's own counts only if the
  // session is not in the map.
  const session = metas.get(sessionId);
  // The file still names the one that the task was made in.
  const { projectId = '' } = session ?? form;
  // Children that a run made are left out, as they carry out nodes that exist already. A child
  // "s1" becomes node "qa-s1"; if the file has that node from an earlier save, the row is not
  // added twice.
  const added = childrenOf(metas, sessionId)
    .filter(({ taskRunId }) => !taskRunId)
    .toSorted((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))
    .map((child) => quickAddChildToSubtask({ ...child, title: getSessionTitle(child) }))
    .filter((row) => !form.subtasks.some(({ nodeId }) => nodeId === row.nodeId));
  const permissionMode = form.permissionMode ?? session?.permissionMode;
  return { ...form, projectId, boundProjectId: projectId, permissionMode, subtasks: [...form.subtasks, ...added] };
}

async function loadForm(
  workspaceId: string,
  target: TaskEditorTarget,
  metas: ReadonlyMap<string, SessionMeta>,
  blank: SpecForm,
) {
  if (target.mode === 'create') {
    const settings = await desktopApi().getWorkspaceSettings(workspaceId);
    // In Explore, as new chats mostly begin, its steps could only plan, and the run would end with nothing done.
    const permissionMode = settings?.permissionMode === 'allow-all' ? settings.permissionMode : ('ask' as const);
    return { ...blank, projectId: target.initialProjectId ?? '', permissionMode };
  }
  const { sessionId, taskSlug, initialTitle = '' } = target;
  if (taskSlug) return withTile(await readForm(workspaceId, taskSlug), metas, sessionId);
  const { model = '', llmConnection, workingDirectory = '', enabledSourceSlugs = [] } = metas.get(sessionId) ?? {};
  // Without a model this is an empty string, which spreads to nothing, so the default model and
  // connection of the blank form stay.
  const routing = model && { orchModel: model, orchConnection: llmConnection };
  // A chat keeps the slugs of deleted ones, which the form could only show, and nobody take off.
  const present = new Set((await desktopApi().getSources(workspaceId)).map(({ config }) => config.slug));
  const sourceSlugs = enabledSourceSlugs.filter((slug) => present.has(slug));
  return withTile({ ...blank, ...routing, title: initialTitle, cwd: workingDirectory, sourceSlugs }, metas, sessionId);
}

interface Loaded {
  target: TaskEditorTarget;
  draft?: TaskDraft;
  failure?: { message?: string; isInFile: boolean };
}

/** A draft with changes is taken up again; any other is read anew. */
export function useTaskDraft(workspaceId: string, target: TaskEditorTarget) {
  const store = useStore();
  const models = useLatest(useModelChoices());
  const [loaded, setLoaded] = useState<Loaded>();
  // The count is a dependency of the effect, so a retry loads again for the same target.
  const [attempt, retry] = useReducer((count: number) => count + 1, 0);
  const sessionId = target.mode === 'edit' ? target.sessionId : undefined;
  useEffect(() => {
    // Cleared when the target changes or the editor unmounts, so that a slow load can't overwrite
    // the result of a later one.
    let isCurrent = true;
    const open = async () => {
      const kept = getUnsavedForm<TaskDraft | KeptTask>(taskKeyOf(workspaceId, sessionId));
      if (kept instanceof TaskDraft) return kept;
      if (kept) {
        // A kept task that is no live draft holds only the form, so a new draft is made around it
        // and marked as changed.
        const draft = new TaskDraft(store, workspaceId, kept.form, sessionId);
        draft.update({ isChanged: true });
        return draft;
      }
      const blank = { ...EMPTY_FORM, orchModel: models().defaultModel, orchConnection: models().defaultConnection };
      // The sessions are read once, without subscribing, so later changes to them don't reload the
      // form under the user's hands.
      return new TaskDraft(
        store,
        workspaceId,
        await loadForm(workspaceId, target, store.get(sessionMetaMapAtom), blank),
        sessionId,
      );
    };
    open().then(
      (draft) => isCurrent && setLoaded({ target, draft }),
      (error) =>
        isCurrent &&
        setLoaded({ target, failure: { message: describeFailure(error), isInFile: error instanceof UnreadableTask } }),
    );
    return () => void (isCurrent = false);
  }, [store, workspaceId, target, sessionId, models, attempt]);
  const forget = () => loaded?.draft?.dispose();
  // Targets are compared by identity, and a result for another one is withheld; neither draft nor
  // failure means that the load is still going on. After a retry the old failure stays until the
  // new load ends.
  return { ...(loaded?.target === target ? loaded : undefined), retry, forget };
}
