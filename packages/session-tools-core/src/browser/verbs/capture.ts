/*
 * Takes screenshots of the page or of a region and returns them with a short text report. Both
 * verbs read their flags from the words, time the capture, refuse an empty image and finish in
 * reportCapture. For a region, the flags are taken out first, so that what remains describes only
 * the target.
 */
import type { BrowserRegion, BrowserScreenshot } from '../../browser-pane-fns.ts';
import { isNumber, optionalNumber, required } from '../parse.ts';
import { formatBytes, imageOf, report, timed } from '../report.ts';
import type { Verb } from '../types.ts';

/**
 * The flag may stand anywhere among the words; without it the image is a JPEG.
 */
const formatOf = (args: string[]) => (args.includes('--png') ? 'png' : 'jpeg');

function reportCapture(name: string, [shot, elapsed]: [BrowserScreenshot, number], target?: string) {
  // The format named here is the one the capture came back with, not the one asked for.
  const result = report(
    `${name} captured (${formatBytes(shot.imageBuffer.length)} ${shot.imageFormat === 'jpeg' ? 'JPG' : 'PNG'})`,
    target && `Target: ${target}`,
    `Capture time: ${elapsed}ms`,
    shot.metadata && `\nMetadata:\n${JSON.stringify(shot.metadata, null, 2)}`,
  );
  return { ...result, image: imageOf(shot) };
}

const screenshot: Verb = async ({ args, fns }) => {
  const capture = await timed(() => fns.screenshot({ format: formatOf(args), annotate: args.includes('--annotated') }));
  // Checked before the report is built, so that no image without data is handed on.
  if (capture[0].imageBuffer.length === 0) throw new Error('Screenshot capture returned empty image data.');
  return reportCapture('Screenshot', capture);
};

/**
 * The form is chosen by the first word. A ref is one word, but a selector takes the remaining
 * words, so "--selector main .chart" gives "main .chart".
 */
function parseTarget(words: string[]): [target: BrowserRegion, description: string] {
  const [first, ...rest] = words;
  if (first === '--ref') {
    const ref = required(rest[0], 'screenshot-region --ref requires a ref value.');
    return [{ ref }, `ref ${ref}`];
  }
  if (first === '--selector') {
    const selector = required(rest.join(' ').trim(), 'screenshot-region --selector requires a CSS selector value.');
    return [{ selector }, `selector ${selector}`];
  }
  if (words.length < 4) throw new Error('screenshot-region coordinates require: x y width height');
  if (!words.slice(0, 4).every(isNumber)) throw new Error('screenshot-region coordinates must be numbers.');
  // "100 200 640 480" gives x 100, y 200 and a box of 640x480; words after the fourth are ignored.
  const [x = 0, y = 0, width = 0, height = 0] = words.map(Number);
  return [{ x, y, width, height }, `box (${x}, ${y}, ${width}x${height})`];
}

/** Takes the flag and its value out of the words. */
function takePadding(words: string[]): number | undefined {
  const index = words.indexOf('--padding');
  if (index < 0) return undefined;
  const [, value] = words.splice(index, 2);
  return optionalNumber(required(value, 'Missing value for --padding'), 'padding');
}

const screenshotRegion: Verb = async ({ args, fns }) => {
  if (args.length === 0) throw new Error('screenshot-region requires either coordinates, --ref, or --selector.');
  // The filter makes a copy, so removing the padding leaves args untouched, and the format can
  // still be read from them.
  const words = args.filter((word) => word !== '--png');
  // Must come before parseTarget, or the flag and its value would become part of a selector.
  const padding = takePadding(words);
  const [target, description] = parseTarget(words);
  const capture = await timed(() => fns.screenshotRegion({ ...target, padding, format: formatOf(args) }));
  if (capture[0].imageBuffer.length === 0) {
    throw new Error(
      'Region screenshot capture returned empty image data. Try adjusting the region/selector or waiting for page load, then retry browser_tool screenshot-region.',
    );
  }
  return reportCapture(
    'Region screenshot',
    capture,
    padding === undefined ? description : `${description}, padding=${padding}`,
  );
};

export const CAPTURE_VERBS = { screenshot, 'screenshot-region': screenshotRegion };
