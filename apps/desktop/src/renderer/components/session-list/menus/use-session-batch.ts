/*
 * Sums up the selected sessions and runs actions over them in batches. An action goes from the
 * returned methods to the runner, which queues it behind earlier batches, sends it session by
 * session through runBatch, and then reports by toast and adjusts the selection. Selection,
 * session metadata and the running flag live in the shared store; the queue is a module variable,
 * so all components using the hook share one order.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { extractLabelId, toggleLabelInList } from '@velto/shared/labels/tree';
import type { SessionCommand } from '@velto/shared/protocol/sessions';
import { useAtomValue, useStore } from 'jotai';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { sessionSelection } from '../../../atoms/entities/entity-selection.ts';
import { focusedSessionIdAtom } from '../../../atoms/panel-stack.ts';
import { isBatchRunningAtom } from '../../../atoms/sessions/session-list.ts';
import { removeSessionAtom, sessionMetaMapAtom, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { selectAll } from '../../../lib/multi-select.ts';
import { deleteChat } from '../../../lib/sessions/delete-chat.ts';
import { getSessionStatus } from '../../../lib/sessions/display/session-state.ts';
import { holdsNothing } from '../../../lib/sessions/unused-chats.ts';
import { confirm } from '../../ui/confirm.ts';
import { toast } from '../../ui/toaster.tsx';
import { runBatch } from './run-batch.ts';

const { stateAtom, useSelectedIds } = sessionSelection;
const PROGRESS_TOAST = 'session-batch';

/** Batches follow each other, so that a second label builds on the first. */
let lastBatch: Promise<unknown> = Promise.resolve();

/**
 * Label entries can carry a value beside the id, so ids are compared and not whole entries.
 * Missing metadata counts as not carrying the label.
 */
const carries = (labelId: string, meta?: SessionMeta) =>
  meta?.labels?.some((entry) => extractLabelId(entry) === labelId) ?? false;

/** What all selected sessions have in common. */
export function useSelectionSummary() {
  const ids = useSelectedIds();
  const metas = useAtomValue(sessionMetaMapAtom);
  return useMemo(() => {
    // Ids without metadata are skipped for the comparison, yet stay in the returned ids and so in
    // the count.
    const selected = [...ids].flatMap((id) => metas.get(id) ?? []);
    // Returns the value when all agree, else undefined, also for an empty selection. That is why a
    // missing folder or project is read as null below: null means that none has one, undefined
    // that they differ.
    const shared = <Value>(read: (meta: SessionMeta) => Value) => {
      const values = new Set(selected.map(read));
      return values.size === 1 ? [...values][0] : undefined;
    };
    // A label common to all must be on the first session too, so its labels suffice as candidates.
    const candidates = (selected[0]?.labels ?? []).map(extractLabelId);
    return {
      ids: [...ids],
      statusId: shared(getSessionStatus),
      folderId: shared(({ folderId }) => folderId ?? null),
      projectId: shared(({ projectId }) => projectId ?? null),
      areFlagged: shared(({ isFlagged }) => isFlagged) === true,
      areArchived: shared(({ isArchived }) => isArchived) === true,
      labelIds: new Set(candidates.filter((id) => selected.every((meta) => carries(id, meta)))),
    };
  }, [ids, metas]);
}

type Action = (id: string) => Promise<unknown>;

interface Ending {
  /** The key of the toast. */
  tells?: string;
  /**
   * After full success, reduces the selection to the open session, or to nothing if none is open.
   */
  deselects?: boolean;
}

/** Runs an action over the selection. What is left undone is told, and stays selected for another try. */
function useBatchRunner() {
  const store = useStore();
  const { t } = useTranslation();
  const run = async (ids: string[], act: Action, { tells, deselects }: Ending) => {
    const stopper = new AbortController();
    const action = { label: t('common.cancel'), onClick: () => stopper.abort() };
    // runBatch works in groups of 16 and reports before each later group. Up to 16 sessions thus
    // show no progress; 40 show 16, then 32. Cancelling takes effect between groups, and those
    // already started are awaited.
    const onProgress = (done: number) =>
      toast.loading(t('multiSelect.progress', { done, total: ids.length }), { id: PROGRESS_TOAST, action });
    store.set(isBatchRunningAtom, true);
    const { left, error } = await runBatch(ids, act, { signal: stopper.signal, onProgress });
    store.set(isBatchRunningAtom, false);
    toast.dismiss(PROGRESS_TOAST);
    // Covers failure and cancelling alike. After a cancel without failures there is no error, so
    // the toast has no description.
    if (left.length > 0) {
      store.set(stateAtom, selectAll(left));
      const description = error === undefined ? undefined : describeFailure(error);
      toast.warning(t('multiSelect.left', { left: left.length, total: ids.length }), { description });
      return;
    }
    const openId = store.get(focusedSessionIdAtom);
    if (deselects) store.set(stateAtom, selectAll(openId ? [openId] : []));
    if (tells) toast(t(tells, { total: ids.length }));
  };
  // The ids are fixed at the call, but prepare runs when the batch's turn comes, so it sees the
  // metadata as earlier batches left it.
  return (prepare: (ids: string[]) => Action, ending: Ending = {}, ids = [...store.get(stateAtom).selectedIds]) => {
    lastBatch = lastBatch.then(() => run(ids, prepare(ids), ending));
  };
}

export function useSessionBatch() {
  const { hasDraft } = useAppShellContext();
  const store = useStore();
  const { t } = useTranslation();
  const run = useBatchRunner();
  const metaOf = (id: string) => store.get(sessionMetaMapAtom).get(id);
  const tellAll = (command: SessionCommand, ending?: Ending) =>
    run(() => (id) => desktopApi().sessionCommand(id, command), ending);

  /** Off for all when all have it, else on for all. */
  const toggleLabel = (labelId: string) =>
    run((ids) => {
      // Decided once, before the first change, so that the sessions cannot flip the direction
      // midway. If two of three carry the label, haveAll is false: the two are passed over and the
      // third gets it. If all three carry it, each loses it.
      const haveAll = ids.every((id) => carries(labelId, metaOf(id)));
      return async (id) => {
        if (carries(labelId, metaOf(id)) !== haveAll) return;
        await desktopApi().sessionCommand(id, {
          type: 'setLabels',
          labels: toggleLabelInList(metaOf(id)?.labels ?? [], labelId),
        });
      };
    });

  const deleteOne = async (id: string) => {
    // The row goes after the deletion has succeeded; if it fails, the session stays in the list
    // and in the selection.
    await deleteChat(id);
    store.set(removeSessionAtom, id);
  };
  const remove = async () => {
    // Taken before the question, so that what is deleted is what was counted in it, even if the
    // selection changes meanwhile.
    const ids = [...store.get(stateAtom).selectedIds];
    // One session with content or a draft is enough for the question; if all are empty, deletion
    // starts at once.
    const hasContent = !ids.every((id) => holdsNothing(metaOf(id), hasDraft(id)));
    const question = {
      title: t('multiSelect.deleteQuestion', { total: ids.length }),
      description: t('dialog.cannotBeUndone'),
    };
    if (hasContent && !(await confirm({ ...question, confirmLabel: t('common.delete'), destructive: true }))) return;
    run(() => deleteOne, { tells: 'multiSelect.deleted', deselects: true }, ids);
  };

  return {
    toggleLabel,
    remove,
    setStatus: (state: string) => tellAll({ type: 'setSessionStatus', state }),
    setFolder: (folderId: string | null) => tellAll({ type: 'setFolderId', folderId }),
    setProject: (projectId: string | null) => tellAll({ type: 'setProjectId', projectId }),
    flag: () => tellAll({ type: 'flag' }, { tells: 'multiSelect.flagged' }),
    unflag: () => tellAll({ type: 'unflag' }, { tells: 'multiSelect.unflagged' }),
    archive: () => tellAll({ type: 'archive' }, { tells: 'multiSelect.archived', deselects: true }),
    unarchive: () => tellAll({ type: 'unarchive' }, { tells: 'multiSelect.restored', deselects: true }),
  };
}
