/*
 * Shows a block's artefact over the window, either filling it or inside the frame of a chosen
 * device. The device is stored under the block's id, and the stage around the page is measured to
 * work out how far the frame must shrink to fit. A new device changes styles only, while the frame
 * with the page keeps its place in the tree.
 */
import { blockTitle, findBlock } from '@velto/shared/air/spec';
import { cn, escapeToLine, IconButton, PreviewOverlay } from '@velto/ui';
import { Laptop, Monitor, Smartphone, Square, Tablet } from 'lucide-react';
import { useCallback, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useStoredState } from '../../../../hooks/use-stored-state.ts';
import { KEYS } from '../../../../lib/storage.ts';
import { useAir } from '../../air-context.ts';
import { FedFrame } from '../artefact/AirBlockArtefact.tsx';

/**
 * Width and height are those of the page inside, without the bezel. 'custom' has to stay first, as
 * it is the fallback for an unknown stored id; its zeros are not drawn, since it fills the stage.
 */
const DEVICES = [
  { id: 'custom', nameKey: 'air.device.custom', Icon: Square, width: 0, height: 0, radius: 0, bezel: 0 },
  { id: 'desktop', nameKey: 'air.device.desktop', Icon: Monitor, width: 1920, height: 1080, radius: 8, bezel: 10 },
  { id: 'laptop', nameKey: 'air.device.laptop', Icon: Laptop, width: 1440, height: 900, radius: 10, bezel: 10 },
  { id: 'tablet', nameKey: 'air.device.tablet', Icon: Tablet, width: 1024, height: 1366, radius: 20, bezel: 14 },
  { id: 'mobile', nameKey: 'air.device.mobile', Icon: Smartphone, width: 393, height: 852, radius: 38, bezel: 12 },
] as const;

/** The same elements for every device, so that the page keeps its state while it is tried on them. */
function DeviceStage({ device, children }: { device: (typeof DEVICES)[number]; children: ReactNode }) {
  const { t } = useTranslation();
  // Infinite until the first measurement, which makes the fit 1 instead of shrinking the frame to
  // nothing.
  const [stage, setStage] = useState({ width: Infinity, height: Infinity });
  // React runs the returned function when the element goes. The callback has to keep its identity,
  // or each render would detach it and start a new observer.
  const measure = useCallback((element: HTMLDivElement) => {
    const observer = new ResizeObserver(() => setStage({ width: element.clientWidth, height: element.clientHeight }));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const { width, height, radius, bezel } = device;
  const fills = device.id === 'custom';
  // The bezel counts on both sides: the laptop's 1440 × 900 becomes 1460 × 920.
  const outer = { width: width + 2 * bezel, height: height + 2 * bezel };
  // The tighter side decides, and a small device is not enlarged. For the laptop on a stage of 730
  // × 800 the ratios are 0.5 and about 0.87, so it is drawn at 50%.
  const fit = Math.min(1, stage.width / outer.width, stage.height / outer.height);
  const caption = [t(device.nameKey), `${width} × ${height}`, ...(fit < 1 ? [`${Math.round(fit * 100)}%`] : [])];
  // The scale shrinks the picture but not the layout, so the page inside still lays itself out at
  // the full width of the device. Setting a smaller width instead would trigger the page's
  // narrower layouts.
  return (
    <div className={cn('bg-fill-1 flex h-full flex-col gap-2.5 overflow-hidden', !fills && 'p-4 pb-2.5')}>
      <div ref={measure} className="relative min-h-0 flex-1">
        <div
          className="absolute top-1/2 left-1/2 size-full -translate-1/2 bg-[#3a3a3e]"
          style={fills ? undefined : { ...outer, padding: bezel, borderRadius: radius + bezel, scale: String(fit) }}
        >
          <div className="size-full overflow-hidden" style={{ borderRadius: radius }}>
            {children}
          </div>
        </div>
      </div>
      {!fills && <p className="text-faint tabular text-center text-sm">{caption.join(' · ')}</p>}
    </div>
  );
}

/** A block's page or component over the whole window, at the sizes of real devices. */
export function ArtefactStage({ blockId, onClose }: { blockId: string; onClose: () => void }) {
  const { t } = useTranslation();
  const block = findBlock(useAir().canvas, blockId);
  const [deviceId, setDeviceId] = useStoredState(KEYS.airArtefactDevice, 'custom', blockId);
  // After the hooks, which must run in the same order on each render. It also covers a block that
  // disappears while the stage is open.
  if (!block?.artefact) return null;
  const device = DEVICES.find(({ id }) => id === deviceId) ?? DEVICES[0];
  const picker = DEVICES.map(({ id, nameKey, Icon }) => (
    <IconButton
      key={id}
      icon={<Icon />}
      label={t(nameKey)}
      title={t(nameKey)}
      tooltip={false}
      aria-pressed={id === device.id}
      isActive={id === device.id}
      onClick={() => setDeviceId(id)}
    />
  ));
  // With || an empty title gets the fallback too, which ?? would let through.
  const title = escapeToLine(blockTitle(block)) || t('air.artefact.title');
  return (
    <PreviewOverlay isOpen onClose={onClose} title={title} actions={picker} className="h-full max-w-none">
      <DeviceStage device={device}>
        <FedFrame blockId={blockId} artefact={block.artefact} />
      </DeviceStage>
    </PreviewOverlay>
  );
}
