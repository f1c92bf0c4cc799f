import { DrawingFrame, type Drawing } from './drawing-frame.ts';

/** Loading the library takes a busy machine a while, and is not the diagram's fault. */
const LONGEST_START_MS = 60_000;
const LONGEST_DRAWING_MS = 15_000;
const IDLE_FRAME_MS = 30_000;

/** Sources that took too long once: they would hold up the others at every opening of their chat. */
const endless = new Set<string>();
let frame: DrawingFrame | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
let last: Promise<unknown> = Promise.resolve();

function closeFrame(): void {
  frame?.dispose();
  frame = undefined;
}

/** Nothing when the frame takes longer: what it is busy with ends only with it. */
async function unlessLate<T>(work: Promise<T>, limitMs: number, onLate?: () => void): Promise<T | undefined> {
  const { promise: givenUp, resolve: giveUp } = Promise.withResolvers<undefined>();
  clearTimeout(timer);
  timer = setTimeout(() => {
    onLate?.();
    closeFrame();
    giveUp(undefined);
  }, limitMs);
  const result = await Promise.race([work, givenUp]);
  clearTimeout(timer);
  timer = setTimeout(closeFrame, IDLE_FRAME_MS);
  return result;
}

async function drawInTime(drawing: Drawing): Promise<string | undefined> {
  if (!frame) {
    frame = new DrawingFrame();
    await unlessLate(frame.open().catch(closeFrame), LONGEST_START_MS);
  }
  return frame && unlessLate(frame.draw(drawing), LONGEST_DRAWING_MS, () => endless.add(drawing.source));
}

/** After all that were asked for earlier. Nothing for a diagram that can't be drawn, or is no longer wanted by then. */
export function drawDiagram(drawing: Drawing, signal: AbortSignal): Promise<string | undefined> {
  const svg = last.then(() => (signal.aborted || endless.has(drawing.source) ? undefined : drawInTime(drawing)));
  last = svg.catch(() => {});
  return svg;
}
