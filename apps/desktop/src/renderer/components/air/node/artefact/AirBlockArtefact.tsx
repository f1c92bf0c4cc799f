/*
 * Shows the page or component of a block in a frame that can be reloaded, resized, read as source
 * or opened in the full window. FedFrame collects the answers of the blocks with an edge into this
 * one and passes them to the frame as data, with parsed JSON where there is some. That list keeps
 * its identity until an answer changes, as new data restarts the frame. Height is held locally
 * during a drag and goes to the canvas on release or on an arrow key.
 */
import {
  COMPONENT_ARTEFACT,
  findBlock,
  isLive,
  type AirBlock,
  type AirBlockArtefact as Artefact,
  type AirCanvas,
} from '@velto/shared/air/spec';
import { tryParseJson } from '@velto/shared/utils/try-parse-json';
import { cn, CopyButton, IconButton } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { Code, Maximize2, RotateCw } from 'lucide-react';
import { useMemo, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { followDrag } from '../../../ui/resize/follow-drag.ts';
import { useAir, useAirActions } from '../../air-context.ts';
import type { AirOutputs } from '../../use-air-canvas.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { nodeViewerAtom } from '../viewers/node-viewer.ts';
import type { ArtefactDatum } from './artefact-runtime.ts';
import { ArtefactFrame } from './ArtefactFrame.tsx';

/**
 * Matches a text that is one fence from start to end, with the language json or none. A fence with
 * prose around it does not match, and the whole text is then tried as JSON.
 */
const FENCED = /^```(?:json)?[^\S\n]*\n([^]*)\n```$/i;

function answersInto(blockId: string, canvas: AirCanvas, outputs: AirOutputs): ArtefactDatum[] {
  return canvas.edges.flatMap(({ from, to }) => {
    const block = to === blockId ? findBlock(canvas, from) : undefined;
    const text = outputs[from];
    // A source counts if it is enabled, live and has a non-empty answer. The list follows the
    // order of the edges, so a change in that order also counts as new data.
    return block?.enabled && isLive(block) && text ? [{ id: from, prompt: block.prompt, text }] : [];
  });
}

/**
 * The prompt is not compared, so editing a source's prompt does not restart the frame; the old
 * prompt stays in the data until an answer changes.
 */
const isSame = (a: ArtefactDatum[], b: ArtefactDatum[]) =>
  a.length === b.length && a.every(({ id, text }, index) => id === b[index]?.id && text === b[index].text);

const withJson = (datum: ArtefactDatum): ArtefactDatum => ({
  ...datum,
  json: tryParseJson(FENCED.exec(datum.text.trim())?.[1] ?? datum.text),
});

/** New data starts a frame over, so the list stays the same until an answer changes. */
function useUpstreamData(blockId: string): ArtefactDatum[] {
  const { canvas, outputs } = useAir();
  const current = answersInto(blockId, canvas, outputs);
  const [kept, keep] = useState(current);
  // Setting state while rendering makes React render again at once with the new list. isSame then
  // holds, which ends the loop; an effect would first show the frame with old data.
  if (!isSame(kept, current)) keep(current);
  // Parsing is tied to kept, so the array that reaches the frame is the same object from render to
  // render.
  return useMemo(() => kept.map(withJson), [kept]);
}

const DEFAULT_HEIGHT = 320;
const MIN_HEIGHT = 120;
const MAX_HEIGHT = 1400;
const KEY_STEPS: Record<string, number> = { ArrowUp: -40, ArrowDown: 40 };

/**
 * Keeps a height between 120 and 1400 in whole pixels: 80 becomes 120, 2000 becomes 1400.
 */
const withinLimits = (height: number) => Math.round(Math.min(Math.max(height, MIN_HEIGHT), MAX_HEIGHT));

/** The height follows a drag at once and is stored on release. */
function useHeight(stored: number, store: (height: number) => void) {
  const [dragged, setDragged] = useState<number>();
  // The release handler is made at the press and would see the dragged state of that moment, so
  // the last height is kept in a ref.
  const latest = useRef(stored);
  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    // The bounding box is measured after the canvas is scaled, offsetWidth before it, so their
    // ratio is the zoom. At a zoom of 0.5 a drag of 50 pixels on the screen adds 100 to the
    // height: 320 becomes 420.
    const zoom = press.currentTarget.getBoundingClientRect().width / press.currentTarget.offsetWidth;
    latest.current = stored;
    const move = (_x: number, y: number) => {
      latest.current = withinLimits(stored + y / zoom);
      setDragged(latest.current);
    };
    followDrag(press, move, () => {
      // A press without a change writes nothing to the canvas. Clearing dragged then lets the
      // stored height show again.
      if (latest.current !== stored) store(latest.current);
      setDragged(undefined);
    });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = KEY_STEPS[event.key];
    if (!step) return;
    event.preventDefault();
    // Keeps the arrow key from handlers further up, while preventDefault stops it from scrolling.
    event.stopPropagation();
    store(withinLimits(stored + step));
  };
  return { height: dragged ?? stored, handle: { onPointerDown, onKeyDown } };
}

/** Apart from the rest, since it alone listens to the whole canvas. */
export function FedFrame({ blockId, artefact }: { blockId: string; artefact: Artefact }) {
  const { t } = useTranslation();
  return <ArtefactFrame artefact={artefact} data={useUpstreamData(blockId)} title={t('air.artefact.title')} />;
}

interface AirBlockArtefactProps {
  block: AirBlock;
  artefact: Artefact;
  /** Until then the frame must not swallow the pointer, or the plane could not be panned over it. */
  isActive: boolean;
}

/** The page or component that a block made, alive in its place. */
export function AirBlockArtefact({ block, artefact, isActive }: AirBlockArtefactProps) {
  const { t } = useTranslation();
  const { updateBlock } = useAirActions();
  const show = useSetAtom(nodeViewerAtom);
  // The frame is hidden rather than unmounted while the source shows, so the page keeps its state.
  const [showsSource, setShowsSource] = useState(false);
  // Serves as the key of FedFrame: a new number makes React mount a new frame, which starts the
  // page over.
  const [reloads, setReloads] = useState(0);
  // The stored height is clamped when read too, so one outside the limits is drawn within them,
  // and a missing one becomes 320.
  const { height, handle } = useHeight(withinLimits(artefact.height ?? DEFAULT_HEIGHT), (next) =>
    updateBlock(block.id, { artefact: { ...artefact, height: next } }),
  );
  return (
    <section aria-label={t('air.artefact.title')} className="border-line-strong overflow-hidden rounded-lg border">
      <header {...CONTROL_MARKS} className="bg-fill-1 border-line flex h-9 items-center gap-0.5 border-b pr-1 pl-3">
        <span className="text-faint flex-1 truncate text-xs font-medium tracking-wide uppercase">
          {t(artefact.kind === COMPONENT_ARTEFACT ? 'air.artefact.component' : 'air.artefact.page')}
        </span>
        {showsSource ? (
          <CopyButton text={artefact.source} />
        ) : (
          <IconButton icon={<RotateCw />} label={t('common.reload')} onClick={() => setReloads(reloads + 1)} />
        )}
        <IconButton
          icon={<Code />}
          label={t('air.artefact.source')}
          aria-pressed={showsSource}
          isActive={showsSource}
          onClick={() => setShowsSource(!showsSource)}
        />
        <IconButton
          icon={<Maximize2 />}
          label={t('air.artefact.fullWindow')}
          onClick={() => show({ kind: 'artefact', blockId: block.id })}
        />
      </header>
      {showsSource && (
        <pre
          {...CONTROL_MARKS}
          tabIndex={0}
          className="cursor-auto overflow-auto p-3 font-mono text-sm select-text"
          style={{ height }}
        >
          {artefact.source}
        </pre>
      )}
      <div hidden={showsSource} className={cn(!isActive && 'pointer-events-none')} style={{ height }}>
        <FedFrame key={reloads} blockId={block.id} artefact={artefact} />
      </div>
      <div
        {...CONTROL_MARKS}
        {...handle}
        role="separator"
        tabIndex={0}
        aria-label={t('air.artefact.resize')}
        aria-valuenow={height}
        aria-valuemin={MIN_HEIGHT}
        aria-valuemax={MAX_HEIGHT}
        className="bg-fill-1 hover:bg-fill-2 border-line grid h-3 cursor-ns-resize touch-none place-items-center border-t -outline-offset-2"
      >
        <span className="bg-line-strong h-[3px] w-8 rounded-full" />
      </div>
    </section>
  );
}
