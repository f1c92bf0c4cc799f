import type { AirCanvasSummary } from '@velto/shared/air/spec';
import { Spinner } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { Button } from '../../../ui/button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../ui/dialog.tsx';
import { Select } from '../../../ui/select.tsx';
import { failWith } from '../../../window/show-failure.ts';
import { useAirActions, useCanvasList } from '../../air-context.ts';

/** No canvas can have this id. */
const BIN = '.bin';

/** Asks where the nodes of the open canvas go. The engine stops what still runs on a canvas that is binned. */
export function DeleteCanvasDialog({ canvas, onClose }: { canvas: AirCanvasSummary; onClose: () => void }) {
  const { t } = useTranslation();
  const { workspaceId, flush } = useAirActions();
  const { canvases, switchCanvas, refresh } = useCanvasList();
  const [target, setTarget] = useState(BIN);
  const [isBusy, setBusy] = useState(false);
  const nameOf = ({ name }: AirCanvasSummary) => name || t('air.canvases.untitled');
  const moves = canvases
    .filter(({ id }) => id !== canvas.id)
    .map((other) => ({ value: other.id, label: t('air.canvases.moveThemTo', { name: nameOf(other) }) }));
  const remove = async () => {
    setBusy(true);
    await flush();
    if (target !== BIN) await desktopApi().moveAirCanvasContents(workspaceId, canvas.id, target);
    await desktopApi().setAirCanvasBinned(workspaceId, canvas.id, true);
    onClose();
    if (target === BIN) await refresh();
    else switchCanvas(target);
  };
  const submit = () =>
    void remove()
      .catch(failWith(t('toast.actionFailed')))
      .finally(() => setBusy(false));
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false} className="max-w-[420px]">
        <DialogHeader className="pr-0">
          <DialogTitle>{t('dialog.deleteEntity.title', { name: nameOf(canvas) })}</DialogTitle>
          <DialogDescription>{t('air.canvases.deleteBody', { nodes: canvas.blockCount })}</DialogDescription>
        </DialogHeader>
        {canvas.blockCount > 0 && moves.length > 0 && (
          <Select
            aria-label={t('air.canvases.whereTo')}
            items={[{ value: BIN, label: t('air.canvases.binThem') }, ...moves]}
            value={target}
            onValueChange={setTarget}
          />
        )}
        <DialogFooter>
          <Button variant="outline" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="destructive" disabled={isBusy} onClick={submit}>
            {isBusy && <Spinner />}
            {t('common.delete')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
