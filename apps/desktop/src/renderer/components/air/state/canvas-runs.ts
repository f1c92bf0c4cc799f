import { chatNodeOf, findBlock, isBusy, isLive, type AirBlockVersion } from '@velto/shared/air/spec';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { failWith, showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import type { CanvasStore } from './canvas-store.ts';
import { updateBlocks } from './edit-operations.ts';

const showRunFailure = (error: unknown) => failWith(i18n.t('air.toastRunFailed'))(error);
const blockOf = (store: CanvasStore, id: string) => findBlock(store.getState().canvas, id);

function isBehindAnother(store: CanvasStore, id: string): boolean {
  const thread = chatNodeOf(store.getState().canvas, id)?.blockIds ?? [];
  return thread.some((other) => other !== id && blockOf(store, other)?.status === 'running');
}

async function runBlock(store: CanvasStore, id: string, prompt?: string): Promise<void> {
  if (prompt !== undefined) store.edit((canvas) => updateBlocks(canvas, [id], { prompt }), null);
  const sent = blockOf(store, id);
  // The block can have been binned while its files were stored, and would work on where nobody sees it.
  if (!sent || !isLive(sent)) return;
  store.answers.forget(id);
  store.expect(id, isBehindAnother(store, id) ? 'queued' : 'running');
  try {
    await store.saver.flush();
    const block = await desktopApi().runAirBlock(store.workspaceId, store.canvasId, id);
    // A push that came meanwhile is newer than this answer.
    if (store.expected(id)) store.takeRun(block);
  } catch (error) {
    store.expect(id, undefined);
    const block = blockOf(store, id);
    // The block was undone before it could start.
    if (!block) return;
    if (!isBusy(block.status)) store.takeRun({ ...block, status: 'error', error: describeFailure(error) });
    showRunFailure(error);
  }
}

async function acceptPlan(store: CanvasStore, id: string, planId: string): Promise<void> {
  try {
    const { status } = await desktopApi().runAirBlock(store.workspaceId, store.canvasId, id, planId);
    if (status !== 'running') toast.info(i18n.t('plan.title'), { description: i18n.t('tasks.approvalAnswered') });
  } catch (error) {
    showRunFailure(error);
  }
}

async function cancelBlock(store: CanvasStore, id: string): Promise<void> {
  if (isBusy(blockOf(store, id)?.status ?? 'idle')) store.expect(id, 'idle');
  try {
    // Behind the save that a run may still be waiting for, or the stop would come before the start.
    await store.saver.flush().catch(() => undefined);
    const block = await desktopApi().cancelAirBlock(store.workspaceId, store.canvasId, id);
    if (store.expected(id) === 'idle' && !isBusy(block.status)) store.takeRun(block);
  } catch (error) {
    // The block goes on running, and shows that again.
    store.expect(id, undefined);
    showFailure(error);
  }
}

async function restoreVersion(store: CanvasStore, id: string, version: AirBlockVersion): Promise<void> {
  try {
    const { artefact, code } = await desktopApi().restoreAirBlockVersion(
      store.workspaceId,
      store.canvasId,
      id,
      version,
    );
    // No step of undo, which could not bring the answer's text back with it.
    store.edit((canvas) => updateBlocks(canvas, [id], { artefact, code, ranAt: version.completedAt }), null);
    await store.answers.read([id]);
  } catch (error) {
    failWith(i18n.t('air.artefact.restoreFailed'))(error);
  }
}

async function runCode(store: CanvasStore, id: string, source: string): Promise<void> {
  const { code: { language = 'node' } = {}, ranAt } = blockOf(store, id) ?? {};
  const result = await desktopApi()
    .runAirCode(store.workspaceId, store.canvasId, id, language, source)
    .catch((error: unknown) => ({ error: describeFailure(error) }));
  // A new answer would get the output of the old one's script, and hand it on to the blocks that it feeds.
  if (blockOf(store, id)?.ranAt !== ranAt) return;
  const code = { language, source: blockOf(store, id)?.code?.source ?? source, ...result, ranAt: Date.now() };
  store.edit((canvas) => updateBlocks(canvas, [id], { code }), null);
}

/** The engine works on the stored canvas, so whatever asks it to do something sends the edits first. */
export function createCanvasRuns(store: CanvasStore) {
  const place = [store.workspaceId, store.canvasId] as const;
  const afterSaving = <T>(ask: () => Promise<T>) => store.saver.flush().then(ask);
  /** Nothing when it fails, which is shown. */
  const start = <T>(ask: () => Promise<T>): Promise<T | undefined> =>
    afterSaving(ask).catch((error: unknown) => {
      showRunFailure(error);
      return undefined;
    });
  return {
    /** Without a prompt it runs the block as it is. */
    runBlock: (id: string, prompt?: string) => runBlock(store, id, prompt),
    acceptPlan: (id: string, planId: string) => acceptPlan(store, id, planId),
    cancelBlock: (id: string) => cancelBlock(store, id),
    warmBlock: (id: string) => void afterSaving(() => desktopApi().warmAirBlock(...place, id)).catch(() => undefined),
    fanOutBlock: (id: string) => start(() => desktopApi().fanOutAirBlock(...place, id)),
    critiqueBlock: (id: string) => start(() => desktopApi().critiqueAirBlock(...place, id)),
    runFrame: (ids: readonly string[]) => start(() => desktopApi().runAirGroup(...place, [...ids])),
    restoreVersion: (id: string, version: AirBlockVersion) => restoreVersion(store, id, version),
    runCode: (id: string, source: string) => runCode(store, id, source),
    reloadOutput: (id: string) => void store.answers.read([id]),
    reload: () => store.reload(),
    /** Resolves when the engine has every edit. */
    flush: () => store.saver.flush(),
  };
}
