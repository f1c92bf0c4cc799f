/*
 * Decodes one HEIC photo in a worker thread, so that the slow work doesn't block the thread that
 * started it. The file and the pixel limit arrive as worker data; the answer is a single message
 * with the pixels, and a failure is thrown.
 */
import { createRequire } from 'node:module';
import { parentPort, workerData } from 'node:worker_threads';

interface Pixels {
  data: Uint8ClampedArray<ArrayBuffer>;
  width: number;
  height: number;
}

/** The part of the library that is used here. It comes without types. */
interface Photo {
  get_width(): number;
  get_height(): number;
  display(pixels: Pixels, onShown: (shown: Pixels | null) => void): void;
}
type Library = { HeifDecoder: new () => { decode(file: Uint8Array): Photo[] } };

const { HeifDecoder } = createRequire(import.meta.url)('libheif-js/wasm-bundle.js') as Library;
const { file, maxPixels } = workerData as { file: Uint8Array; maxPixels: number };

const [photo] = new HeifDecoder().decode(file);
const width = photo?.get_width() ?? 0;
const height = photo?.get_height() ?? 0;
// Checked before the next line takes four bytes for each pixel.
if (!photo || width * height > maxPixels) throw new Error('The photo is damaged or too large');
photo.display({ data: new Uint8ClampedArray(width * height * 4), width, height }, (shown) => {
  if (!shown) throw new Error('The photo is damaged');
  const data = new Uint8Array(shown.data.buffer);
  // Listing the buffer moves its memory to the receiver instead of copying it; this thread can't
  // use it afterwards.
  parentPort!.postMessage({ data, raw: { width, height, channels: 4 } }, [data.buffer]);
});
