/*
 * Draws the open canvas with its bar, banners, panels and dialogs. Shared atoms say what is open:
 * a value mounts the panel or dialog, and its onClose writes null. Each of these stands in its own
 * guard, which covers both the wait for its code and a failure to draw it, so the canvas beneath
 * carries on. Closing the whole surface is left to the parent through onClose.
 */
import { DrawGuard } from '@velto/ui';
import { useAtom } from 'jotai';
import { Suspense, useEffect, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import {
  airCrystallisingAtom,
  airEntityAtom,
  airPanelAtom,
  airSchedulingAtom,
  airSettingsAtom,
  type AirPanel,
} from '../../../atoms/air.ts';
import { lazyExport } from '../../../lib/loaded-later.ts';
import { WindowConnectionBanner } from '../../app-shell/banners/TransportConnectionBanner.tsx';
import { WorkspaceAwayBanner } from '../../app-shell/banners/WorkspaceAwayBanner.tsx';
import { AirSheet } from '../../ui/air-sheet.tsx';
import { Button } from '../../ui/button.tsx';
import { reloadPage } from '../../ui/leave-page.ts';
import { useAirActions } from '../air-context.ts';
import { CanvasScreen } from '../surface/CanvasScreen.tsx';
import { useAirChatTitles } from './activity/chat-titles.ts';
import { AirBar, AirCorner } from './bar/AirBar.tsx';
import { useAirSchedules } from './dialogs/frame-schedules.ts';

/**
 * These go through lazyExport, so the guard around each one has to handle both loading and
 * failing.
 */
const AirAssistant = lazyExport(() => import('./panels/AirAssistant.tsx'), 'AirAssistant');
const AirCatalogPanel = lazyExport(() => import('./panels/AirCatalogPanel.tsx'), 'AirCatalogPanel');
const AirEntity = lazyExport(() => import('./panels/AirEntity.tsx'), 'AirEntity');
const AirRunLog = lazyExport(() => import('./panels/AirRunLog.tsx'), 'AirRunLog');
const AirSettings = lazyExport(() => import('./panels/AirSettings.tsx'), 'AirSettings');
const AirScheduleDialog = lazyExport(() => import('./dialogs/AirScheduleDialog.tsx'), 'AirScheduleDialog');
const CrystalliseDialog = lazyExport(() => import('./dialogs/CrystalliseDialog.tsx'), 'CrystalliseDialog');

interface AirSurfaceProps {
  open: boolean;
  /** False takes away the close button and the last Escape. */
  canClose: boolean;
  /**
   * Asks the parent to close; the surface stays mounted with open set to false while it fades.
   */
  onClose: () => void;
}

/** Alone in a component, since it is drawn anew with every edit. */
function Services() {
  useAirChatTitles();
  useAirSchedules();
  return null;
}

/**
 * The same onClose serves the failure sheet, so it must clear the atom that opened the child. That
 * unmounts the guard as well, and the next opening starts without the old failure.
 */
interface GuardedProps {
  onClose: () => void;
  children: ReactNode;
}

/** A failure stays with the one thing that was opened, which then closes like any other. */
function Guarded({ onClose, children }: GuardedProps) {
  const { t } = useTranslation();
  // Built on each draw but shown by DrawGuard only in place of a child that failed.
  const failure = (
    <AirSheet open title={t('auth.somethingWentWrong')} className="h-auto max-w-sm" onClose={onClose}>
      {/* A browser never asks again for code that failed to load. */}
      <Button variant="outline" onClick={() => void reloadPage()}>
        {t('common.reload')}
      </Button>
    </AirSheet>
  );
  // Suspense is inside the guard, so an import that rejects reaches the guard and not the canvas.
  return (
    <DrawGuard text="" fallback={failure}>
      <Suspense>{children}</Suspense>
    </DrawGuard>
  );
}

/**
 * Picks the component for a panel. The canvasId keys remount the assistant and the run log when
 * another canvas is opened, so neither keeps state from the last one.
 */
function Panel({ panel, onClose: close }: { panel: AirPanel; onClose: () => void }) {
  const { canvasId } = useAirActions();
  // The catalog needs no canvas and is therefore chosen before the canvasId check.
  if (panel === 'connectors' || panel === 'skills')
    return <AirCatalogPanel key={panel} panel={panel} onClose={close} />;
  // The panels below belong to a canvas; until one is open they draw nothing, though the atom
  // keeps its value.
  if (!canvasId) return null;
  if (panel === 'assistant') return <AirAssistant key={canvasId} onClose={close} />;
  return panel === 'runs' && <AirRunLog key={canvasId} onClose={close} />;
}

/**
 * The key on the guard matters after a failure: going from a failed assistant to the run log
 * mounts a new guard, where the old one would still show its failure sheet.
 */
function Panels() {
  const [panel, setPanel] = useAtom(airPanelAtom);
  const close = () => setPanel(null);
  return (
    panel && (
      <Guarded key={panel} onClose={close}>
        <Panel panel={panel} onClose={close} />
      </Guarded>
    )
  );
}

/**
 * The dialogs do not exclude each other, since each has its own atom. The guards of the last two
 * are keyed by block and frame, so another subject gets a new dialog and a new guard.
 */
function Dialogs() {
  const [settingsPage, setSettingsPage] = useAtom(airSettingsAtom);
  const [entity, setEntity] = useAtom(airEntityAtom);
  const [blockId, setBlockId] = useAtom(airCrystallisingAtom);
  const [frame, setFrame] = useAtom(airSchedulingAtom);
  // A link in one of these may leave the canvas; they must not be there again on the way back.
  useEffect(
    () => () => {
      setSettingsPage(null);
      setEntity(null);
    },
    [setSettingsPage, setEntity],
  );
  // Each close function is given twice: to the dialog for an ordinary close, and to the guard for
  // when the dialog could not be drawn.
  return (
    <>
      {settingsPage && (
        <Guarded onClose={() => setSettingsPage(null)}>
          <AirSettings firstPage={settingsPage} onClose={() => setSettingsPage(null)} />
        </Guarded>
      )}
      {entity && (
        <Guarded onClose={() => setEntity(null)}>
          <AirEntity entity={entity} onClose={() => setEntity(null)} />
        </Guarded>
      )}
      {blockId && (
        <Guarded key={blockId} onClose={() => setBlockId(null)}>
          <CrystalliseDialog blockId={blockId} onClose={() => setBlockId(null)} />
        </Guarded>
      )}
      {frame && (
        <Guarded key={frame.id} onClose={() => setFrame(null)}>
          <AirScheduleDialog group={frame} onClose={() => setFrame(null)} />
        </Guarded>
      )}
    </>
  );
}

/**
 * The open canvas, and what stands around its plane. The bar at the top has 56 pixels; the toolbar stands at the middle
 * of the lower edge.
 */
export default function AirSurface({ open, canClose, onClose }: AirSurfaceProps) {
  // The two onClose values differ during the exit. With open false and canClose true, the screen
  // gets undefined and can no longer ask to close, while the bar keeps its button through the
  // fade. The banners start at top-14, which is 56 pixels at a root size of 16 and so just below
  // the bar; their box hides itself when both draw nothing.
  return (
    <CanvasScreen
      onClose={open && canClose ? onClose : undefined}
      bar={<AirBar onClose={canClose ? onClose : undefined} />}
    >
      <div className="bg-background absolute inset-x-0 top-14 empty:hidden">
        <WindowConnectionBanner />
        <WorkspaceAwayBanner />
      </div>
      <Services />
      <AirCorner />
      <Panels />
      <Dialogs />
    </CanvasScreen>
  );
}
