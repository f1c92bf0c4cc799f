/*
 * Puts the bar, the side panels and the dialogs around the canvas plane. What is open is held in
 * shared atoms: setting one opens its panel or dialog, and closing sets it back to null. One atom
 * holds the panel, so two panels cannot be open together, while each dialog has an atom of its
 * own. The background services draw nothing and sit beside them.
 */
import { useAtom } from 'jotai';
import { Suspense, useEffect } from 'react';
import {
  airCrystallisingAtom,
  airEntityAtom,
  airPanelAtom,
  airSchedulingAtom,
  airSettingsAtom,
} from '../../../atoms/air.ts';
import { lazyExport } from '../../app-shell/screens/lazy-export.ts';
import { useAirActions } from '../air-context.ts';
import { useAirChatTitles } from './activity/use-air-chat-titles.ts';
import { AirBar } from './bar/AirBar.tsx';
import { useAirSchedules } from './dialogs/use-air-schedules.ts';

export { AirPalette as ToolbarExtras } from './palette/AirPalette.tsx';

/**
 * Each import is wrapped in a function and paired with the name of the export to take from the
 * module.
 */
const AirAssistant = lazyExport(() => import('./panels/AirAssistant.tsx'), 'AirAssistant');
const AirCatalogPanel = lazyExport(() => import('./panels/AirCatalogPanel.tsx'), 'AirCatalogPanel');
const AirEntity = lazyExport(() => import('./panels/AirEntity.tsx'), 'AirEntity');
const AirRunLog = lazyExport(() => import('./panels/AirRunLog.tsx'), 'AirRunLog');
const AirSettings = lazyExport(() => import('./panels/AirSettings.tsx'), 'AirSettings');
const AirScheduleDialog = lazyExport(() => import('./dialogs/AirScheduleDialog.tsx'), 'AirScheduleDialog');
const CrystalliseDialog = lazyExport(() => import('./dialogs/CrystalliseDialog.tsx'), 'CrystalliseDialog');

export interface AirChromeProps {
  canClose: boolean;
  onClose: () => void;
}

/** Alone in a component, since it is drawn anew with every edit. */
function Services() {
  useAirChatTitles();
  useAirSchedules();
  return null;
}

/**
 * The keys start a panel afresh when its subject changes: going from connectors to skills, or to
 * another canvas, carries no local state over.
 */
function Panels() {
  const { canvasId } = useAirActions();
  const [panel, setPanel] = useAtom(airPanelAtom);
  const close = () => setPanel(null);
  // Stands before the canvasId check because the catalog can be shown without an open canvas.
  if (panel === 'connectors' || panel === 'skills')
    return <AirCatalogPanel key={panel} panel={panel} onClose={close} />;
  if (!canvasId) return null;
  if (panel === 'assistant') return <AirAssistant key={canvasId} onClose={close} />;
  // With no panel chosen this is false, which React draws as nothing.
  return panel === 'runs' && <AirRunLog key={canvasId} onClose={close} />;
}

/**
 * The cleanup has stable setters as its dependencies, so it runs when the canvas goes away and not
 * on each change of a dialog.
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
  return (
    <>
      {settingsPage && <AirSettings firstPage={settingsPage} onClose={() => setSettingsPage(null)} />}
      {entity && <AirEntity entity={entity} onClose={() => setEntity(null)} />}
      {blockId && <CrystalliseDialog key={blockId} blockId={blockId} onClose={() => setBlockId(null)} />}
      {frame && <AirScheduleDialog key={frame.id} group={frame} onClose={() => setFrame(null)} />}
    </>
  );
}

/**
 * What stands around the plane. The bar at the top has 56 pixels; the toolbar stands at the middle of the lower edge.
 */
export function AirChrome({ canClose, onClose }: AirChromeProps) {
  // Panels and dialogs have separate Suspense borders: one that is still loading does not blank
  // the other or the bar. Without canClose the bar gets no onClose.
  return (
    <>
      <Services />
      <AirBar onClose={canClose ? onClose : undefined} />
      <Suspense>
        <Panels />
      </Suspense>
      <Suspense>
        <Dialogs />
      </Suspense>
    </>
  );
}
