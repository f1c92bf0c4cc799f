/*
 * Turns a Windows bitmap or icon into red, green, blue and opacity in rows from the top down, or
 * hands back bytes for another decoder. The first bytes decide the way: a bitmap gives the offset
 * of its pixels, an icon first has its largest entry picked. Both then meet in one routine that
 * checks the header, expands runs if there are any, and visits the pixels in steps that keep the
 * result within the longest edge. A second visit sets the opacity when no pixel had one.
 */
import { expandRuns } from './bitmap-runs.ts';

/** With `raw`, `data` holds red, green, blue and opacity of each pixel; without, a file of another format. */
export interface Unpacked<Data = Uint8Array> {
  data: Data;
  raw?: { width: number; height: number; channels: 4 };
}

/** Of a larger one pixels are skipped: this runs on the thread that answers the windows. */
export const PREVIEW_EDGE = 1024;
const FILE_HEADER = 14;
const SHORTEST_HEADER = 40;
const ICON_DIRECTORY = 6;
const ICON_ENTRY = 16;
const COMPRESSION = { none: 0, runsOf8: 1, runsOf4: 2, masks: 3, jpeg: 4, png: 5 };
/** Where red, green, blue and opacity stand in a pixel. Those of a palette stand as in one of 24 bits. */
const MASKS_24 = [0xff0000, 0xff00, 0xff, 0];
const USUAL_MASKS: Record<number, number[]> = {
  16: [0x7c00, 0x3e0, 0x1f, 0],
  32: [0xff0000, 0xff00, 0xff, 0xff000000],
};

/** A Windows bitmap, or the largest picture of an icon. Throws for one that is cut off or damaged. */
export function unpackBitmap(file: Buffer, maxPixels = 120_000_000, longestEdge = PREVIEW_EDGE): Unpacked {
  if (file.toString('latin1', 0, 2) === 'BM') {
    const pixelsAt = file.readUInt32LE(10);
    const isWrapper = [COMPRESSION.jpeg, COMPRESSION.png].includes(compressionOf(file.subarray(FILE_HEADER)));
    if (isWrapper) return { data: file.subarray(pixelsAt) };
    // The offset counts from the start of the file, but the picture passed on begins after the
    // file header.
    return unpackPicture(file.subarray(FILE_HEADER), maxPixels, longestEdge, pixelsAt - FILE_HEADER);
  }
  if (file.toString('hex', 0, 4) !== '00000100') return { data: file };
  const picture = largestOfIcon(file);
  return picture.toString('latin1', 1, 4) === 'PNG'
    ? { data: picture }
    : unpackPicture(picture, maxPixels, longestEdge);
}

function largestOfIcon(file: Buffer): Buffer {
  const entries = Array.from({ length: file.readUInt16LE(4) }, (_, index) => {
    const at = ICON_DIRECTORY + index * ICON_ENTRY;
    // The width has a single byte, so 256 is written as 0.
    return { width: file.readUInt8(at) || 256, length: file.readUInt32LE(at + 8), start: file.readUInt32LE(at + 12) };
  });
  const [largest] = entries.toSorted((a, b) => b.width - a.width || b.length - a.length);
  if (!largest) throw new Error('The icon holds no picture');
  return file.subarray(largest.start, largest.start + largest.length);
}

const compressionOf = (picture: Buffer) => picture.readUInt32LE(16);
const isInRuns = (picture: Buffer) => [COMPRESSION.runsOf8, COMPRESSION.runsOf4].includes(compressionOf(picture));
/**
 * Rows are filled up to a multiple of four bytes: two pixels of 24 bits take 6 and occupy 8.
 */
const rowLength = (width: number, bits: number) => Math.ceil((width * bits) / 32) * 4;

function readValue(picture: Buffer, row: number, x: number, bits: number): number {
  const at = row + Math.floor((x * bits) / 8);
  if (bits >= 8) return picture.readUIntLE(at, bits / 8);
  // The leftmost pixel has the highest bits: with 4 bits, x = 1 shifts by 8 - 4 - 4 = 0 and takes
  // the low half.
  return (picture.readUInt8(at) >> (8 - bits - ((x * bits) % 8))) & (2 ** bits - 1);
}

function readMasks(picture: Buffer, bits: number): number[] {
  const compression = compressionOf(picture);
  if (compression === COMPRESSION.none || isInRuns(picture)) return USUAL_MASKS[bits] ?? MASKS_24;
  if (compression !== COMPRESSION.masks) throw new Error('The bitmap is compressed in an unknown way');
  // A header of 56 bytes or more includes a mask for opacity; with a shorter one, the bytes after
  // the first three masks must not be taken for a fourth.
  const count = picture.readUInt32LE(0) >= SHORTEST_HEADER + 16 ? 4 : 3;
  return [0, 1, 2, 3].map((index) => (index < count ? picture.readUInt32LE(SHORTEST_HEADER + index * 4) : 0));
}

/** A picture of an icon doesn't say where its pixels start, and counts the rows of its outline into its height. */
function unpackPicture(picture: Buffer, maxPixels: number, longestEdge: number, pixelsAt?: number): Unpacked {
  const isIcon = pixelsAt === undefined;
  const paletteAt = picture.readUInt32LE(0);
  const width = picture.readInt32LE(4);
  const rows = picture.readInt32LE(8);
  const height = Math.abs(rows) >> (isIcon ? 1 : 0);
  const bits = picture.readUInt16LE(14);
  const colours = bits <= 8 ? picture.readUInt32LE(32) || 2 ** bits : 0;
  const start = pixelsAt ?? paletteAt + colours * 4;
  // An icon's outline starts here; for any picture without runs, this is also where its rows end,
  // which shows whether the file is cut off.
  const outlineAt = start + rowLength(width, bits) * height;
  const hasRuns = isInRuns(picture);
  const isKnown = paletteAt >= SHORTEST_HEADER && (hasRuns ? [4, 8] : [1, 4, 8, 16, 24, 32]).includes(bits);
  const isCutOff = !hasRuns && outlineAt > picture.length;
  const masks = readMasks(picture, bits);
  // This and the next check come before memory is taken for the pixels, whose size is so far just
  // a claim of the header.
  if (!isKnown || width < 1 || height < 1 || isCutOff) throw new Error('The bitmap is damaged');
  if (width * height > maxPixels) throw new Error('The bitmap has too many pixels');

  const expanded = hasRuns ? expandRuns(picture.subarray(start), { width, height, bits }) : undefined;
  const step = Math.ceil(Math.max(width, height) / longestEdge);
  const raw = { width: Math.ceil(width / step), height: Math.ceil(height / step), channels: 4 } as const;
  const data = new Uint8Array(raw.width * raw.height * 4);
  const eachPixel = (visit: (at: number, x: number, storedRow: number) => void) => {
    for (let at = 0, y = 0; y < height; y += step) {
      // A negative count of rows means that the top one is stored first; otherwise the bottom one
      // is.
      for (let x = 0; x < width; x += step, at += 4) visit(at, x, rows < 0 ? y : height - 1 - y);
    }
  };
  const toColour = (value: number) => {
    const pixel = colours ? picture.readUInt32LE(paletteAt + value * 4) : value;
    // Each part is stretched to 0 to 255: under the mask 0x7c00, 0x3c00 is 15 of 31 and becomes
    // 123. The shift by 0 is needed because & gives a negative number once the highest bit is set.
    return masks.map((mask) => mask && Math.round((((pixel & mask) >>> 0) / mask) * 255));
  };
  // Millions of pixels share few colours, or have theirs in whole bytes.
  const known: number[][] = [];
  const isInBytes =
    bits >= 24 && masks.every((mask, channel) => mask === [0xff0000, 0xff00, 0xff][channel] || channel === 3);
  let hasOpacity = false;
  eachPixel((at, x, row) => {
    const value = expanded?.[row * width + x] ?? readValue(picture, start + row * rowLength(width, bits), x, bits);
    if (isInBytes) {
      // The array keeps the lowest eight bits of a number, so the higher ones need no masking.
      data[at] = value >>> 16;
      data[at + 1] = value >>> 8;
      data[at + 2] = value;
      data[at + 3] = masks[3] ? value >>> 24 : 0;
    } else data.set(bits <= 16 ? (known[value] ??= toColour(value)) : toColour(value), at);
    hasOpacity ||= data[at + 3] !== 0;
  });
  // An opacity of 0 in every pixel is taken to mean that the file gives none; kept as it is, the
  // picture would be invisible.
  if (hasOpacity) return { data, raw };
  eachPixel((at, x, row) => {
    const isOutside = isIcon && readValue(picture, outlineAt + row * rowLength(width, 1), x, 1) === 1;
    data[at + 3] = isOutside ? 0 : 255;
  });
  return { data, raw };
}
