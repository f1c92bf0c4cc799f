/*
 * Takes pictures of a pane, either of the whole viewport or of one region. Both ways end in one
 * capture step, which hides the pane's frame, draws the labels asked for, and undoes both
 * afterwards. Boxes are measured and cut in viewport coordinates and are moved to document
 * coordinates only for the final clip.
 */
import type {
  Box,
  BrowserRegion,
  BrowserScreenshot,
  ScreenshotOptions,
} from '@velto/session-tools-core/browser-pane-fns';
import { ACTIONABLE_AX_ROLES } from '@velto/session-tools-core/browser/verbs/reading';
import type { DrivenPage } from './driven-pane.ts';
import { bringIntoView, readViewport } from './in-page.js';

const MAX_LABELS = 100;

type Label = { ref: string; box: Box };

/** A minimised window stops painting with each new document, and a picture of it would never come. */
async function wake({ session, pane }: DrivenPage): Promise<void> {
  // The screencast is started for its effect on painting alone, hence the tiny size. It runs on
  // until the capture step stops it.
  for (const enabled of [false, true]) await pane.window.cdp('Emulation.setFocusEmulationEnabled', { enabled });
  await session.send('Page.startScreencast', { format: 'jpeg', maxWidth: 16, maxHeight: 16 });
}

async function capture(
  parts: DrivenPage,
  options: ScreenshotOptions,
  labels: Label[],
  clip?: Box,
): Promise<BrowserScreenshot> {
  const { session, world, pane } = parts;
  const isMinimised = pane.hasDisplay && !pane.info.isVisible;
  const { format = 'png', jpegQuality = 80 } = options;
  // Must be done before the picture is taken, since both show in the page. The finally block puts
  // the frame back as the pane's state then demands, even when the capture fails.
  await Promise.all([world.call('showFrame', false), world.call('showLabels', labels)]);
  try {
    if (isMinimised) await wake(parts);
    const quality = format === 'jpeg' ? jpegQuality : undefined;
    const { data } = await session.send('Page.captureScreenshot', {
      format,
      quality,
      clip: clip && { ...clip, scale: 1 },
    });
    return { imageBuffer: Buffer.from(data, 'base64'), imageFormat: format };
  } finally {
    if (isMinimised) await session.send('Page.stopScreencast');
    await Promise.all([world.call('showFrame', pane.info.agentControlActive), world.call('showLabels', [])]);
  }
}

/** The part of a box that can be seen. */
function clipTo(viewport: Box, box: Box, padding = 0): Box | undefined {
  // In a viewport of 800 by 600, a box at (-10, 580) of 100 by 50 is cut to (0, 580) of 90 by 20.
  // A box wholly outside gives no positive size and so undefined.
  const x = Math.max(0, box.x - padding);
  const y = Math.max(0, box.y - padding);
  const width = Math.min(viewport.width, box.x + box.width + padding) - x;
  const height = Math.min(viewport.height, box.y + box.height + padding) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

async function findLabels({ snapshots }: DrivenPage, viewport: Box, refs: string[] | undefined): Promise<Label[]> {
  const { nodes } = await snapshots.take();
  // Given refs decide alone, whatever the role; an empty list yields no labels. Only without a
  // list do the roles count.
  const wanted = nodes.filter(({ ref, role }) => refs?.includes(ref) ?? ACTIONABLE_AX_ROLES.has(role));
  const measure = async (ref: string) => {
    await using element = await snapshots.element(ref);
    const box = await element.boundingBox();
    return box && clipTo(viewport, box) ? [{ ref, box }] : [];
  };
  // An element that is gone since the snapshot loses its label and does not spoil the picture.
  const labels = await Promise.all(wanted.map(({ ref }) => measure(ref).catch(() => [])));
  return labels.flat().slice(0, MAX_LABELS);
}

export async function takeScreenshot(parts: DrivenPage, options: ScreenshotOptions = {}): Promise<BrowserScreenshot> {
  const isAnnotated = options.annotate || options.mode === 'agent';
  if (!isAnnotated && !options.includeMetadata) return capture(parts, options, []);
  const viewport = await parts.page.evaluate(readViewport);
  const labels = isAnnotated ? await findLabels(parts, viewport, options.refs) : [];
  const metadata = {
    viewport,
    refs: labels.map(({ ref }) => ref).join(' '),
    lastAction: options.includeLastAction ? parts.pane.lastAction : undefined,
  };
  return { ...(await capture(parts, options, labels)), metadata };
}

async function boxOf({ page, snapshots }: DrivenPage, target: BrowserRegion): Promise<Box | null> {
  const kinds = ['x', 'ref', 'selector'].filter((field) => field in target);
  if (kinds.length === 0) throw new Error('Region screenshot requires either coordinates, ref, or selector');
  if (kinds.length > 1)
    throw new Error('Region screenshot target is ambiguous. Provide only one of coordinates, ref, or selector');
  if ('x' in target) return target;
  await using element = 'ref' in target ? await snapshots.element(target.ref) : await page.$(target.selector);
  if (!element) throw new Error('No element matches the selector.');
  // Comes before measuring, because the box is cut to the viewport and an element further down
  // would leave nothing.
  await element.evaluate(bringIntoView);
  return await element.boundingBox();
}

export async function takeRegionScreenshot(parts: DrivenPage, target: BrowserRegion): Promise<BrowserScreenshot> {
  const box = await boxOf(parts, target);
  const viewport = await parts.page.evaluate(readViewport);
  const region = box && clipTo(viewport, box, Math.max(0, target.padding ?? 0));
  if (!region) throw new Error('Resolved screenshot region is outside the current viewport');
  // The clip counts from the top of the document. With the page scrolled down by 1000, a region at
  // y = 20 is captured at 1020, while the metadata keeps the 20.
  const inDocument = { ...region, x: region.x + viewport.x, y: region.y + viewport.y };
  return { ...(await capture(parts, target, [], inDocument)), metadata: { region } };
}
