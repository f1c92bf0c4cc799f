/*
 * Measures how evenly a grid of lazily loaded thumbnails scrolls in the desktop application, and
 * when the last picture has arrived. One generated photo gets a thousand paths, and the script in
 * SCROLL runs in the page once for each of three lists of addresses. It returns its figures as
 * text, which goes into the report beside the load of the machine.
 */
import { linkSync } from 'node:fs';
import { loadavg } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { Desktop } from '../../apps/desktop/e2e/support/desktop.ts';
import { thumbnailUrl } from '../../apps/desktop/src/shared/thumbnail-url.ts';
import { leaveDriver } from '../lib/measuring/without-driver.ts';

/**
 * With 8 columns this makes 125 rows of 96 px, 12,000 px in all; at 40 px a frame, a window 800 px
 * high takes 280 frames.
 */
const COUNT = 1000;

/** Scrolls through a grid of pictures while they arrive, then waits for the last one. */
const SCROLL = `async (urls) => {
  const grid = document.body.appendChild(document.createElement('div'));
  grid.style.cssText = 'position: fixed; inset: 0; overflow: auto; z-index: 9999; background: white';
  Object.assign(grid.style, { display: 'grid', gridTemplateColumns: 'repeat(8, 128px)', gridAutoRows: '96px' });
  const began = performance.now();
  const arrivals = urls.map((src) => new Promise((onload, onerror) => {
    grid.append(Object.assign(new Image(128, 96), { loading: 'lazy', src, onload, onerror }));
  }));
  // Building and first drawing the grid is this script's own work.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
  const frames = [];
  for (let last = performance.now(); grid.scrollTop + grid.clientHeight < grid.scrollHeight - 1; last = performance.now()) {
    grid.scrollTop += 40;
    await new Promise(requestAnimationFrame);
    frames.push(Math.round(performance.now() - last));
  }
  await Promise.all(arrivals);
  grid.remove();
  frames.sort((a, b) => a - b);
  const at = (share) => frames[Math.floor((frames.length - 1) * share)];
  const total = Math.round(performance.now() - began);
  return 'frames ' + at(0.5) + ' ms, 99% ' + at(0.99) + ' ms, worst ' + at(1) + ' ms; done after ' + total + ' ms';
}`;

export default async function run(): Promise<string[]> {
  const desktop = new Desktop();
  try {
    await desktop.start();
    await desktop.page.getByRole('textbox').first().waitFor();
    const photo = join(desktop.home.path, 'photo.jpg');
    await sharp({ create: { width: 1600, height: 1200, channels: 3, background: 'teal' } }).toFile(photo);
    const paths = Array.from({ length: COUNT }, (_, index) => join(desktop.home.path, `photo-${index}.jpg`));
    // Hard links give each picture its own path without encoding or storing the photo a thousand
    // times.
    for (const path of paths) linkSync(photo, path);
    const evaluate = await leaveDriver(desktop.home, desktop.page);
    // SCROLL is the text of a function, so it is put in brackets and called at once; a JSON array
    // is also a valid literal in the script.
    const scroll = (urls: string[]) => evaluate(`(${SCROLL})(${JSON.stringify(urls)})`);
    // The entries are awaited in this order, and it matters: the last list asks again for the
    // paths that the second one has already had made.
    return [
      `baseline, one picture ${COUNT} times: ${await scroll(paths.map(() => thumbnailUrl(photo)))}`,
      `${COUNT} new pictures: ${await scroll(paths.map((path) => thumbnailUrl(path, 1)))}`,
      `${COUNT} from the disk cache: ${await scroll(paths.map((path) => thumbnailUrl(path, 2)))}`,
      `load ${loadavg()[0]!.toFixed(1)}`,
    ];
  } finally {
    // The object exists before the try, so it is disposed of even when the start fails.
    await desktop.dispose();
  }
}
