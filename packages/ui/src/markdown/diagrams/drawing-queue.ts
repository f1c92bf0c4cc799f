import { DrawingFrame, type Drawing } from './drawing-frame.ts';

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

async function openFrame(): Promise<DrawingFrame> {
  const opened = new DrawingFrame();
  await opened.open();
  return opened;
}

async function drawInTime(drawing: Drawing): Promise<string | undefined> {
  clearTimeout(timer);
  frame ??= await openFrame();
  const { promise: givenUp, resolve: giveUp } = Promise.withResolvers<undefined>();
  timer = setTimeout(() => {
    endless.add(drawing.source);
    closeFrame();
    giveUp(undefined);
  }, LONGEST_DRAWING_MS);
  const svg = await Promise.race([frame.draw(drawing), givenUp]);
  clearTimeout(timer);
  timer = setTimeout(closeFrame, IDLE_FRAME_MS);
  return svg;
}

/** After all that were asked for earlier. Nothing for a diagram that can't be drawn, or is no longer wanted by then. */
export function drawDiagram(drawing: Drawing, signal: AbortSignal): Promise<string | undefined> {
  const svg = last.then(() => (signal.aborted || endless.has(drawing.source) ? undefined : drawInTime(drawing)));
  last = svg.catch(() => {});
  return svg;
}
