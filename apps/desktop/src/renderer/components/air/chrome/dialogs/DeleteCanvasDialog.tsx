/*
 * Confirms the deletion of a canvas and carries it out. With a target chosen, the contents are
 * moved there before the canvas is binned, and the view switches to the target; without one, no
 * move is made and the canvas list is read again.
 */
import type { AirCanvasSummary } from '@velto/shared/air/spec';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { DeleteHolderDialog } from '../../../ui/delete-holder-dialog.tsx';
import { failWith } from '../../../ui/show-failure.ts';
import { useAirActions, useCanvasList } from '../../air-context.ts';

/** Asks where the nodes of the open canvas go. The engine stops what still runs on a canvas that is binned. */
export function DeleteCanvasDialog({ canvas, onClose }: { canvas: AirCanvasSummary; onClose: () => void }) {
  const { t } = useTranslation();
  const { workspaceId, flush } = useAirActions();
  const { canvases, switchCanvas, refresh } = useCanvasList();
  const nameOf = ({ name }: AirCanvasSummary) => name || t('air.canvases.untitled');
  const others = canvases
    .filter(({ id }) => id !== canvas.id)
    .map((other) => ({ value: other.id, label: t('air.canvases.moveThemTo', { name: nameOf(other) }) }));
  const remove = async (targetId?: string) => {
    // Edits still held here must reach the engine first, or the move would work on an older state
    // of the canvas.
    await flush();
    // Comes before the binning: if the move fails, the canvas stays where it is and the dialog
    // stays open.
    if (targetId) await desktopApi().moveAirCanvasContents(workspaceId, canvas.id, targetId);
    await desktopApi().setAirCanvasBinned(workspaceId, canvas.id, true);
    onClose();
    if (targetId) switchCanvas(targetId);
    else await refresh();
  };
  const destinations = { label: t('air.canvases.whereTo'), nowhere: t('air.canvases.binThem'), others };
  return (
    <DeleteHolderDialog
      title={t('dialog.deleteEntity.title', { name: nameOf(canvas) })}
      description={t('air.canvases.deleteBody', { nodes: canvas.blockCount })}
      destinations={canvas.blockCount > 0 && others.length > 0 ? destinations : undefined}
      onDelete={(targetId) => remove(targetId).catch(failWith(t('toast.actionFailed')))}
      onClose={onClose}
    />
  );
}
